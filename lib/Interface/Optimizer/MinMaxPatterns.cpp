//===- MinMaxPatterns.cpp - Reject selects that only resemble min or max --===//
//
// LLVM takes two kinds of selects for a minimum or maximum, although they
// differ from it for some values:
//
// - "x > 0.0 ? -0.0 : x" for the minimum of x and -0.0, since comparisons
//   ignore the sign of zeros. InstCombine then emits "x >= 0.0 ? -0.0 : x",
//   which returns -0.0 for 0.0, too.
// - "x > y ? x - y : 0" for the maximum of x - y and 0. Where x is smaller, the
//   difference may overflow: INT_MIN - 40 is positive.
//
//===----------------------------------------------------------------------===//

#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

#define MATCH                                                                  \
  "_ZN4llvm18matchSelectPatternEPNS_5ValueERS1_S2_PNS_11Instruction7CastOpsEj"

SelectPatternResult
matchAnySelectPattern(Value *V, Value *&X, Value *&Y,
                      Instruction::CastOps *Cast,
                      unsigned Depth) __asm__("__real_" MATCH);
SelectPatternResult
matchExactSelectPattern(Value *V, Value *&X, Value *&Y,
                        Instruction::CastOps *Cast,
                        unsigned Depth) __asm__("__wrap_" MATCH);

/// Whether an operand of \p Select is a zero with another sign than the zero in
/// its condition.
static bool hasOtherZero(const SelectInst &Select) {
  const auto *Compare = dyn_cast<FCmpInst>(Select.getCondition());
  return Compare && !Select.hasNoSignedZeros() &&
         !Compare->hasNoSignedZeros() &&
         any_of(Compare->operands(), [&](const Value *Zero) {
           const auto IsOther = [Zero](const Value *Operand) {
             return Operand != Zero && match(Operand, m_AnyZeroFP());
           };
           return match(Zero, m_AnyZeroFP()) &&
                  (IsOther(Select.getTrueValue()) ||
                   IsOther(Select.getFalseValue()));
         });
}

/// Whether \p V is the difference of the operands that \p Select compares.
static bool isComparedDifference(const Value *V, const SelectInst &Select) {
  const auto *Compare = cast<CmpInst>(Select.getCondition());
  return match(V, m_Sub(m_Specific(Compare->getOperand(0)),
                        m_Specific(Compare->getOperand(1))));
}

SelectPatternResult matchExactSelectPattern(Value *V, Value *&X, Value *&Y,
                                            Instruction::CastOps *Cast,
                                            unsigned Depth) {
  const SelectPatternResult Found = matchAnySelectPattern(V, X, Y, Cast, Depth);
  bool IsWrong = false;
  if (Found.Flavor == SPF_FMINNUM || Found.Flavor == SPF_FMAXNUM)
    IsWrong = hasOtherZero(*cast<SelectInst>(V));
  else if (Found.Flavor == SPF_SMIN || Found.Flavor == SPF_SMAX)
    IsWrong = isComparedDifference(X, *cast<SelectInst>(V)) ||
              isComparedDifference(Y, *cast<SelectInst>(V));
  return IsWrong ? SelectPatternResult{SPF_UNKNOWN, SPNB_NA, false} : Found;
}
