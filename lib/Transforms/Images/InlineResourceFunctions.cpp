//===- InlineResourceFunctions.cpp - Inline functions that use images -----===//
//
// Marks functions for inlining if they have parameters that can't be passed at
// run time:
//
// - Images, samplers and pipes. The code of an access depends on which one it
//   uses.
// - Pointers to variables of a shader that may have no address: images, inputs,
//   outputs and uniforms, and constant tables, which may be in registers.
// - Private and generic pointers, if the program has blocks (closures) that
//   capture an image, sampler or pipe: such a pointer may point to the captured
//   variable.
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
                "Inline uses of images and samplers", false, false)

ModulePass *llvm::createInlineResourceFunctionsPass() {
  return new InlineResourceFunctions;
}

static bool isStored(const Value &V) {
  return any_of(V.users(), [&V](const User *U) {
    const auto *Store = dyn_cast<StoreInst>(U);
    return Store ? Store->getValueOperand() == &V
                 : isa<CastInst>(U) && isStored(*U);
  });
}

/// Whether \p F stores one of its resources to memory, as the invocation of a
/// block does with captured variables.
static bool hasCapturedResource(const Function &F) {
  return any_of(F.args(), [](const Argument &A) {
    return KGPU::isResource(A) && isStored(A);
  });
}

/// Whether \p A may point to captured variables.
static bool isPrivatePointer(const Argument &A) {
  auto *Pointer = dyn_cast<PointerType>(A.getType());
  return Pointer && (Pointer->getAddressSpace() == PRIVATE_ADDR_SPACE ||
                     Pointer->getAddressSpace() == GENERIC_ADDR_SPACE);
}

/// Whether a shader can only refer to \p G itself, not to its address. Apart
/// from constant tables, such variables are only declared.
static bool mayLackAddress(const GlobalVariable &G) {
  return G.isConstant() ||
         (G.isDeclaration() && G.getAddressSpace() == PRIVATE_ADDR_SPACE);
}

/// Whether \p Pointer may point to a variable without an address, directly or
/// through one of \p Parameters.
static bool mayLackAddress(const Value &Pointer,
                           const SmallPtrSetImpl<const Value *> &Parameters) {
  SmallVector<const Value *, 4> Objects;
  getUnderlyingObjects(&Pointer, Objects);
  return any_of(Objects, [&](const Value *Object) {
    auto *G = dyn_cast<GlobalVariable>(Object);
    return (G && mayLackAddress(*G)) || Parameters.count(Object);
  });
}

/// The parameters of functions to which a call passes a variable without an
/// address.
static SmallPtrSet<const Value *, 8> findUnaddressed(const Module &M) {
  SmallPtrSet<const Value *, 8> Found;
  for (size_t Before = ~size_t(0); Before != Found.size();) {
    Before = Found.size();
    for (const Function &F : M)
      for (const User *U : F.users())
        if (auto *Call = dyn_cast<CallBase>(U);
            Call && Call->getCalledFunction() == &F && !F.isDeclaration())
          for (const Argument &A : F.args())
            if (A.getType()->isPointerTy() &&
                mayLackAddress(*Call->getArgOperand(A.getArgNo()), Found))
              Found.insert(&A);
  }
  return Found;
}

bool InlineResourceFunctions::runOnModule(Module &M) {
  SmallPtrSet<const Value *, 8> Unaddressed;
  if (!ProgramKind(M).isKernel())
    Unaddressed = findUnaddressed(M);
  const bool HasCaptured = any_of(M, hasCapturedResource);
  const auto NeedsInlining = [&](const Argument &A) {
    return KGPU::isResource(A) || Unaddressed.count(&A) ||
           (HasCaptured && isPrivatePointer(A));
  };
  bool Changed = false;
  for (Function &F : M) {
    if (F.isDeclaration() || KGPU::isOpenclKernelFunction(F) ||
        none_of(F.args(), NeedsInlining))
      continue;
    KGPU::forceInlining(F);
    Changed = true;
  }
  return Changed;
}
