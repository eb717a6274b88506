//===- SCEVCombinedExits.cpp - Skip exits with two conditions in SCEV -----===//
//
// Both conditions have to be true to leave this loop:
//
//   uint at = (k + 250) & 255;
//   if (a[k] == 77 && at >= 10)
//     break;
//
// ScalarEvolution analyses each condition as if it were enough, and concludes
// from the second one that the 8-bit position never wraps. This skips the
// analysis, which is of no use: the trip count depends on both conditions.
//
// The function is called from its own object file, which wrap-own-calls.py has
// to prepare for the linker's option --wrap.
//
//===----------------------------------------------------------------------===//

#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

#define GET_LIMIT                                                              \
  "_ZN4llvm15ScalarEvolution28computeExitLimitFromCondImplERNS0_"              \
  "14ExitLimitCacheEPKNS_4LoopEPNS_5ValueEbbb"

/// Has the members of ScalarEvolution::ExitLimit, which is private.
struct ExitLimit {
  const SCEV *Exact, *Max;
  bool IsMaxOrZero;
  SmallPtrSet<const SCEVPredicate *, 4> Predicates;
};
/// Explicit instantiations may name private types. With another size, the
/// functions below would still link, but return other values.
template <typename Private> struct ExitLimitCheck {
  static_assert(sizeof(ExitLimit) == sizeof(Private),
                "ExitLimit has other members in this LLVM");
};
template struct ExitLimitCheck<ScalarEvolution::ExitLimit>;

ExitLimit getLimit(ScalarEvolution &Loops, void *Cache, const Loop *L,
                   Value *Condition, bool ExitsIfTrue, bool IsOnlyExit,
                   bool AllowsPredicates) __asm__("__real_" GET_LIMIT);
ExitLimit getLimitIfSingle(ScalarEvolution &Loops, void *Cache, const Loop *L,
                           Value *Condition, bool ExitsIfTrue, bool IsOnlyExit,
                           bool AllowsPredicates) __asm__("__wrap_" GET_LIMIT);

ExitLimit getLimitIfSingle(ScalarEvolution &Loops, void *Cache, const Loop *L,
                           Value *Condition, bool ExitsIfTrue, bool IsOnlyExit,
                           bool AllowsPredicates) {
  if (ExitsIfTrue ? match(Condition, m_LogicalAnd())
                  : match(Condition, m_LogicalOr()))
    Condition = UndefValue::get(Condition->getType());
  return getLimit(Loops, Cache, L, Condition, ExitsIfTrue, IsOnlyExit,
                  AllowsPredicates);
}
