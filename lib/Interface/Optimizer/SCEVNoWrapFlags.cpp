//===- SCEVNoWrapFlags.cpp - Correct the no-wrap flags of SCEV products ---===//
//
// In a loop of two iterations, sign * 20000 fits into 16 bits for -1 and for 1,
// but the difference of the two products doesn't. ScalarEvolution assumes that
// it does, and then trip counts are wrong. So its object file calls these
// functions instead of LLVM's.
//
//===----------------------------------------------------------------------===//

#include "llvm/IR/ConstantRange.h"
#include "llvm/IR/InstrTypes.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

ConstantRange getNoWrapRegion(Instruction::BinaryOps Operation,
                              const ConstantRange &Other,
                              unsigned Kind) __asm__("kclc_get_safe_region");
bool hasNoSignedWrap(const Instruction *I) __asm__("kclc_has_no_signed_wrap");

/// Returns the values for which the operation with \p Other never wraps. For a
/// product, differences of these values don't wrap either.
ConstantRange getNoWrapRegion(Instruction::BinaryOps Operation,
                              const ConstantRange &Other, unsigned Kind) {
  const ConstantRange Region =
      ConstantRange::makeGuaranteedNoWrapRegion(Operation, Other, Kind);
  if (Operation != Instruction::Mul ||
      Kind != OverflowingBinaryOperator::NoSignedWrap)
    return Region;
  const APInt MaxFactor =
      APIntOps::umin(Region.getSignedMax(), -Region.getSignedMin());
  // Few induction variables have large negative values.
  const APInt MaxNegative = MaxFactor.udiv(4);
  return ConstantRange::getNonEmpty(-MaxNegative, MaxFactor - MaxNegative + 1);
}

/// The flag of a product isn't valid for differences.
bool hasNoSignedWrap(const Instruction *I) {
  return I->getOpcode() != Instruction::Mul &&
         I->getOpcode() != Instruction::Shl && I->hasNoSignedWrap();
}
