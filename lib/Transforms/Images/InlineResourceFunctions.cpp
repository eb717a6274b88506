//===- InlineResourceFunctions.cpp - Images are no arguments of calls -----===//
//
// An image, a sampler and a pipe are known by their place among the arguments
// of a kernel. A call could pass none of them on, nor a constant table of a
// shader: that may be in registers, and has no address.
//
//===----------------------------------------------------------------------===//

#include "Chip/ProgramKind.h"
#include "IR/AddressSpaces.h"
#include "IR/KernelQueries.h"
#include "IR/Rewrite/Inlining.h"
#include "Passes.h"
#include "Transforms/Images/ImagePasses.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Analysis/ValueTracking.h"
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

static bool isStored(const Value &V) {
  return any_of(V.users(), [&V](const User *U) {
    const auto *Store = dyn_cast<StoreInst>(U);
    return Store ? Store->getValueOperand() == &V
                 : isa<CastInst>(U) && isStored(*U);
  });
}

/// Whether a block gets a resource of \p F in the structure of what it has
/// captured.
static bool hasCapturedResource(const Function &F) {
  return any_of(F.args(),
                [](const Argument &A) { return isResource(A) && isStored(A); });
}

/// Whether \p A may lead to such a structure.
static bool isPrivatePointer(const Argument &A) {
  auto *Pointer = dyn_cast<PointerType>(A.getType());
  return Pointer && (Pointer->getAddressSpace() == PRIVATE_ADDR_SPACE ||
                     Pointer->getAddressSpace() == GENERIC_ADDR_SPACE);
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
  const bool HasCaptured = any_of(M, hasCapturedResource);
  const auto CannotPass = [&](const Argument &A) {
    return isResource(A) || Tables.count(&A) ||
           (HasCaptured && isPrivatePointer(A));
  };
  bool Changed = false;
  for (Function &F : M) {
    if (F.isDeclaration() || KGPU::isOpenclKernelFunction(F) ||
        none_of(F.args(), CannotPass))
      continue;
    KGPU::forceInlining(F);
    Changed = true;
  }
  return Changed;
}
