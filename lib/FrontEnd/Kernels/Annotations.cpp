//===- Annotations.cpp - What programs note for other tools ---------------===//

#include "FrontEnd/Kernels/Annotations.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

/// Whether calls of \p F note something about their first operand.
static bool annotates(const Function &F) {
  return F.getIntrinsicID() == Intrinsic::var_annotation ||
         F.getIntrinsicID() == Intrinsic::ptr_annotation;
}

void KGPU::removeAnnotations(Module &M) {
  for (Function &F : make_early_inc_range(M)) {
    if (!annotates(F))
      continue;
    for (User *U : make_early_inc_range(F.users())) {
      auto *Call = cast<CallInst>(U);
      if (!Call->getType()->isVoidTy())
        Call->replaceAllUsesWith(Call->getArgOperand(0));
      Call->eraseFromParent();
    }
    F.eraseFromParent();
  }
  if (GlobalVariable *OfFunctions = M.getNamedGlobal("llvm.global.annotations"))
    OfFunctions->eraseFromParent();
  for (GlobalVariable &Text : make_early_inc_range(M.globals())) {
    if (Text.getSection() != "llvm.metadata")
      continue;
    Text.removeDeadConstantUsers();
    if (Text.use_empty())
      Text.eraseFromParent();
  }
}
