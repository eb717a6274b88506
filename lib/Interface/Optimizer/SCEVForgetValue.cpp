//===- SCEVForgetValue.cpp - Skip forgetValue() for types without SCEVs ---===//
//
// A pass that moves an instruction out of a loop calls
// ScalarEvolution::forgetValue(), which looks through all of its direct and
// indirect users: half of the code of a large shader, each time. No SCEV
// contains a float or a vector.
//
//===----------------------------------------------------------------------===//

#include "llvm/Analysis/ScalarEvolution.h"

using namespace llvm;

#define FORGET "_ZN4llvm15ScalarEvolution11forgetValueEPNS_5ValueE"

void forget(ScalarEvolution &Loops, Value *V) __asm__("__real_" FORGET);
void forgetIfInSCEVs(ScalarEvolution &Loops,
                     Value *V) __asm__("__wrap_" FORGET);

/// SCEVs do contain the first member of an arithmetic operation with overflow.
void forgetIfInSCEVs(ScalarEvolution &Loops, Value *V) {
  if (Loops.isSCEVable(V->getType()) || V->getType()->isStructTy())
    forget(Loops, V);
}
