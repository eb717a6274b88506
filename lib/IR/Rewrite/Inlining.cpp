//===- Inlining.cpp - Functions that cannot be called ---------------------===//

#include "IR/Rewrite/Inlining.h"
#include "IR/KernelQueries.h"
#include "llvm/IR/InstrTypes.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/Cloning.h"

using namespace llvm;

void KGPU::forceInlining(Function &F) {
  F.setLinkage(GlobalValue::InternalLinkage);
  F.removeFnAttr(Attribute::NoInline);
  F.removeFnAttr(Attribute::OptimizeNone);
  F.addFnAttr(Attribute::AlwaysInline);
}

bool KGPU::inlineEverywhere(Function &F) {
  for (User *U : make_early_inc_range(F.users())) {
    auto *Call = dyn_cast<CallBase>(U);
    InlineFunctionInfo Info;
    if (!Call || Call->getFunction() == &F ||
        !InlineFunction(*Call, Info).isSuccess())
      return false;
  }
  F.eraseFromParent();
  return true;
}

bool KGPU::moveToEntry(Module &M, function_ref<bool(Function &)> IsMeant) {
  bool Changed = false;
  // Their callers are meant afterwards.
  const auto IsLeft = [IsMeant](Function &F) {
    return !isEntryFunction(F) && !F.use_empty() && IsMeant(F);
  };
  for (auto F = find_if(M, IsLeft); F != M.end(); F = find_if(M, IsLeft)) {
    if (!inlineEverywhere(*F))
      break;
    Changed = true;
  }
  return Changed;
}
