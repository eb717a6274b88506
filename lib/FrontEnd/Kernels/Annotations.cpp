//===- Annotations.cpp - Remove annotate attributes -----------------------===//

#include "FrontEnd/Kernels/Annotations.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

/// Whether \p F is an intrinsic that annotates its first operand.
static bool isAnnotation(const Function &F) {
  return F.getIntrinsicID() == Intrinsic::var_annotation ||
         F.getIntrinsicID() == Intrinsic::ptr_annotation;
}

void KGPU::removeAnnotations(Module &M) {
  for (Function &F : make_early_inc_range(M)) {
    if (!isAnnotation(F))
      continue;
    for (User *U : make_early_inc_range(F.users())) {
      auto *Call = cast<CallInst>(U);
      if (!Call->getType()->isVoidTy())
        Call->replaceAllUsesWith(Call->getArgOperand(0));
      Call->eraseFromParent();
    }
    F.eraseFromParent();
  }
  if (GlobalVariable *FunctionAnnotations =
          M.getNamedGlobal("llvm.global.annotations"))
    FunctionAnnotations->eraseFromParent();
  for (GlobalVariable &Text : make_early_inc_range(M.globals())) {
    if (Text.getSection() != "llvm.metadata")
      continue;
    Text.removeDeadConstantUsers();
    if (Text.use_empty())
      Text.eraseFromParent();
  }
}
