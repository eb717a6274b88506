//===- InlineResourceFunctions.cpp - Images are no arguments of calls -----===//
//
// An image, a sampler and a pipe are known by their place among the arguments
// of a kernel. A call could pass none of them on.
//
//===----------------------------------------------------------------------===//

#include "IR/KernelQueries.h"
#include "IR/Rewrite/Inlining.h"
#include "Passes.h"
#include "Transforms/Images/ImagePasses.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class InlineResourceFunctions : public ModulePass {
public:
  static char ID;
  InlineResourceFunctions() : ModulePass(ID) {}
  bool runOnModule(Module &M) override;
};
} // namespace

char InlineResourceFunctions::ID;
INITIALIZE_PASS(InlineResourceFunctions, "kgpu-inline-resource-functions",
                "Inline functions of images, samplers and pipes", false, false)

ModulePass *llvm::createInlineResourceFunctionsPass() {
  return new InlineResourceFunctions;
}

static bool isResource(const Argument &A) {
  return KGPU::isImage(A) || KGPU::isSampler(A) || KGPU::isCLPipeTy(A);
}

/// A block has the images that it captured in a structure.
static bool loadsImage(const Instruction &I) {
  auto *Pointer = dyn_cast<PointerType>(I.getType());
  return isa<LoadInst>(I) && Pointer && !Pointer->isOpaque() &&
         KGPU::isCL_ImageTy(*Pointer->getNonOpaquePointerElementType());
}

bool InlineResourceFunctions::runOnModule(Module &M) {
  bool Changed = false;
  for (Function &F : M) {
    if (F.isDeclaration() || KGPU::isOpenclKernelFunction(F) ||
        (none_of(F.args(), isResource) && none_of(instructions(F), loadsImage)))
      continue;
    KGPU::forceInlining(F);
    Changed = true;
  }
  return Changed;
}
