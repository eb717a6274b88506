//===- Inlining.cpp - Functions that cannot be called ---------------------===//

#include "IR/Rewrite/Inlining.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/InstrTypes.h"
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
