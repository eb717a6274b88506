//===- Inlining.cpp - Functions that cannot be called ---------------------===//

#include "IR/Rewrite/Inlining.h"
#include "llvm/IR/Function.h"

using namespace llvm;

void KGPU::forceInlining(Function &F) {
  F.setLinkage(GlobalValue::InternalLinkage);
  F.removeFnAttr(Attribute::NoInline);
  F.removeFnAttr(Attribute::OptimizeNone);
  F.addFnAttr(Attribute::AlwaysInline);
}
