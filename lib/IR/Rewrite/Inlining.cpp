//===- Inlining.cpp - Force functions to be inlined -----------------------===//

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

bool KGPU::inlineIntoEntries(Module &M,
                             function_ref<bool(Function &)> ShouldInline) {
  bool Changed = false;
  // Inlining a function may make its callers candidates.
  const auto IsCandidate = [ShouldInline](Function &F) {
    return !isEntryFunction(F) && !F.use_empty() && ShouldInline(F);
  };
  for (auto F = find_if(M, IsCandidate); F != M.end();
       F = find_if(M, IsCandidate)) {
    if (!inlineEverywhere(*F))
      break;
    Changed = true;
  }
  return Changed;
}
