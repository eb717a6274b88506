//===- SCEVForgetValue.cpp - Moved instructions that loops don't count ----===//
//
// Whoever moves an instruction out of a loop has scalar evolution forget what
// it knows of it and of all that depends on it. In a large shader that is half
// of the code, each time. But no expression contains a float or a vector, or
// looks through one: there is nothing to forget.
//
//===----------------------------------------------------------------------===//

#include "llvm/Analysis/ScalarEvolution.h"

using namespace llvm;

#define FORGET "_ZN4llvm15ScalarEvolution11forgetValueEPNS_5ValueE"

void forgetAll(ScalarEvolution &Loops, Value *V) __asm__("__real_" FORGET);
void forgetCounted(ScalarEvolution &Loops, Value *V) __asm__("__wrap_" FORGET);

/// A structure may be a sum and its overflow, which expressions do contain.
void forgetCounted(ScalarEvolution &Loops, Value *V) {
  if (Loops.isSCEVable(V->getType()) || V->getType()->isStructTy())
    forgetAll(Loops, V);
}
