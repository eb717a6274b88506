//===- InlineResourceFunctions.cpp - Images are no arguments of calls -----===//
//
// An image, a sampler and a pipe are known by their place among the arguments
// of a kernel. A call could pass none of them on, nor a constant table of a
// shader: that may be in registers, and has no address.
//
//===----------------------------------------------------------------------===//

#include "Chip/ProgramKind.h"
#include "IR/KernelQueries.h"
#include "IR/Rewrite/Inlining.h"
#include "Passes.h"
#include "Transforms/Images/ImagePasses.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Analysis/ValueTracking.h"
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

/// Whether \p Pointer leads to a constant table, or to an argument that does.
static bool isInTable(const Value &Pointer,
                      const SmallPtrSetImpl<const Value *> &TableArguments) {
  SmallVector<const Value *, 4> Objects;
  getUnderlyingObjects(&Pointer, Objects);
  return any_of(Objects, [&](const Value *Object) {
    auto *G = dyn_cast<GlobalVariable>(Object);
    return (G && G->isConstant() && G->hasInitializer()) ||
           TableArguments.count(Object);
  });
}

/// The arguments of functions that get constant tables.
static SmallPtrSet<const Value *, 8> findTableArguments(const Module &M) {
  SmallPtrSet<const Value *, 8> Found;
  for (size_t Before = ~size_t(0); Before != Found.size();) {
    Before = Found.size();
    for (const Function &F : M)
      for (const User *U : F.users())
        if (auto *Call = dyn_cast<CallBase>(U);
            Call && Call->getCalledFunction() == &F && !F.isDeclaration())
          for (const Argument &A : F.args())
            if (A.getType()->isPointerTy() &&
                isInTable(*Call->getArgOperand(A.getArgNo()), Found))
              Found.insert(&A);
  }
  return Found;
}

bool InlineResourceFunctions::runOnModule(Module &M) {
  SmallPtrSet<const Value *, 8> Tables;
  if (!ProgramKind(M).isKernel())
    Tables = findTableArguments(M);
  const auto CannotPass = [&Tables](const Argument &A) {
    return isResource(A) || Tables.count(&A);
  };
  bool Changed = false;
  for (Function &F : M) {
    if (F.isDeclaration() || KGPU::isOpenclKernelFunction(F) ||
        (none_of(F.args(), CannotPass) && none_of(instructions(F), loadsImage)))
      continue;
    KGPU::forceInlining(F);
    Changed = true;
  }
  return Changed;
}
