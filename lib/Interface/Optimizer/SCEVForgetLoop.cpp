//===- SCEVForgetLoop.cpp - Forget a loop completely each time ------------===//
//
// ScalarEvolution::forgetLoop() drops the SCEVs of all values that depend on a
// loop. It finds some of them by its list of the loop's recurrences, but then
// also drops that list, and a recurrence that is needed again isn't added to a
// new one. So a second call misses these values. If a pass deletes the loop
// then, their SCEVs still point to it, and the next pass reads freed memory.
//
//===----------------------------------------------------------------------===//

#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"

using namespace llvm;

#define FORGET_LOOP "_ZN4llvm15ScalarEvolution10forgetLoopEPKNS_4LoopE"
#define FORGET_TOPMOST                                                         \
  "_ZN4llvm15ScalarEvolution17forgetTopmostLoopEPKNS_4LoopE"

void forgetOnce(ScalarEvolution &SE,
                const Loop *L) __asm__("__real_" FORGET_LOOP);
void forgetLoop(ScalarEvolution &SE,
                const Loop *L) __asm__("__wrap_" FORGET_LOOP);
void forgetTopmostLoop(ScalarEvolution &SE,
                       const Loop *L) __asm__("__wrap_" FORGET_TOPMOST);

namespace {
using RecurrenceLists =
    DenseMap<const Loop *, SmallVector<const SCEVAddRecExpr *, 4>>;

RecurrenceLists &getRecurrences(ScalarEvolution &SE);

/// Only an explicit instantiation may name a private member.
template <RecurrenceLists ScalarEvolution::*Member> struct PrivateMember {
  friend RecurrenceLists &getRecurrences(ScalarEvolution &SE) {
    return SE.*Member;
  }
};
template struct PrivateMember<&ScalarEvolution::LoopUsers>;
} // namespace

void forgetLoop(ScalarEvolution &SE, const Loop *L) {
  RecurrenceLists &Lists = getRecurrences(SE);
  SmallVector<std::pair<const Loop *, SmallVector<const SCEVAddRecExpr *, 4>>,
              4>
      Kept;
  for (const Loop *Inner : L->getLoopsInPreorder())
    if (const auto List = Lists.find(Inner); List != Lists.end())
      Kept.emplace_back(Inner, List->second);
  forgetOnce(SE, L);
  for (auto &[Inner, List] : Kept)
    Lists[Inner] = std::move(List);
}

void forgetTopmostLoop(ScalarEvolution &SE, const Loop *L) {
  while (const Loop *Parent = L->getParentLoop())
    L = Parent;
  forgetLoop(SE, L);
}
