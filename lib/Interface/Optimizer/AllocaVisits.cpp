//===- AllocaVisits.cpp - Skip visits of allocas with hundreds of uses ----===//
//
// InstCombine visits an alloca again whenever it loses a use, and looks through
// all uses for a load, or for a copy from a constant. With hundreds of uses,
// one load is enough here to skip the visit.
//
//===----------------------------------------------------------------------===//

#include "llvm/IR/Instructions.h"

using namespace llvm;

#define VISIT(PREFIX)                                                          \
  PREFIX##_ZN4llvm16InstCombinerImpl15visitAllocaInstERNS_10AllocaInstE

extern "C" Instruction *VISIT(__real_)(void *Combiner, AllocaInst &Variable);

static bool isLoaded(const User *U) {
  while (isa<GetElementPtrInst, BitCastInst>(U) && U->hasOneUse())
    U = *U->user_begin();
  return isa<LoadInst>(U);
}

extern "C" Instruction *VISIT(__wrap_)(void *Combiner, AllocaInst &Variable) {
  constexpr unsigned MaxUses = 256;
  return Variable.hasNUsesOrMore(MaxUses) && any_of(Variable.users(), isLoaded)
             ? nullptr
             : VISIT(__real_)(Combiner, Variable);
}
