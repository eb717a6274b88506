//===- IncrementedConditions.cpp - Exit conditions of parts that wrap -----===//
//
// Strength reduction lets the exit condition of a loop use the incremented
// induction variables. It derives the expression from that of the values before
// the increment, of which more may be known: while k is an index, its low byte
// doesn't wrap.
//
//   for (int k = 60; k + (k & 255) < 200; k--)
//     sum += a[k];
//
// This loop ends with k = -1, since the byte is 255 then. The derived condition
// is 2 * k < 200, so it would go on. This file keeps the values before the
// increment if the original expression can't be derived back from the new one.
//
//===----------------------------------------------------------------------===//

#include "llvm/Analysis/IVUsers.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ScalarEvolutionNormalization.h"

using namespace llvm;

#define TRANSFORM "_ZN4llvm11IVStrideUse18transformToPostIncEPKNS_4LoopE"

void useIncremented(IVStrideUse &Use,
                    const Loop *L) __asm__("__real_" TRANSFORM);
void useIncrementedIfEqual(IVStrideUse &Use,
                           const Loop *L) __asm__("__wrap_" TRANSFORM);

// These members are private, but an explicit instantiation may name them.
template <auto Users, auto Evolution> struct UseContext {
  friend ScalarEvolution &getSE(const IVStrideUse &Use) {
    return *(Use.*Users->*Evolution);
  }
};
template struct UseContext<&IVStrideUse::Parent, &IVUsers::SE>;
ScalarEvolution &getSE(const IVStrideUse &Use);

void useIncrementedIfEqual(IVStrideUse &Use, const Loop *L) {
  ScalarEvolution &SE = getSE(Use);
  const SCEV *Expr = SE.getSCEV(Use.getOperandValToReplace());
  PostIncLoopSet Loops = Use.getPostIncLoops();
  Loops.insert(L);
  const SCEV *Derived = normalizeForPostIncUse(Expr, Loops, SE);
  if (denormalizeForPostIncUse(Derived, Loops, SE) == Expr)
    useIncremented(Use, L);
}
