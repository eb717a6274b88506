//===- SCEVNoWrapFlags.cpp - Products of counters that may wrap -----------===//
//
// In a loop of two iterations, sign * 20000 fits into 16 bits for -1 and for 1.
// The scalar evolution analysis takes the distance of the two products for one
// that fits, too, and whoever counts, unrolls or simplifies loops believes it.
// So it asks these functions which products fit: its object has their names in
// place of LLVM's.
//
//===----------------------------------------------------------------------===//

#include "llvm/IR/ConstantRange.h"
#include "llvm/IR/InstrTypes.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

ConstantRange getSafeRegion(Instruction::BinaryOps Operation,
                            const ConstantRange &Other,
                            unsigned Kind) __asm__("kclc_get_safe_region");
bool hasNoSignedWrap(const Instruction *I) __asm__("kclc_has_no_signed_wrap");

/// Of which numbers the operation with \p Other never wraps. Those that are
/// multiplied lie so close together that their distance could be as well.
ConstantRange getSafeRegion(Instruction::BinaryOps Operation,
                            const ConstantRange &Other, unsigned Kind) {
  const ConstantRange Region =
      ConstantRange::makeGuaranteedNoWrapRegion(Operation, Other, Kind);
  if (Operation != Instruction::Mul ||
      Kind != OverflowingBinaryOperator::NoSignedWrap)
    return Region;
  const APInt Reach =
      APIntOps::umin(Region.getSignedMax(), -Region.getSignedMin());
  // Few counters go far below 0.
  const APInt Below = Reach.udiv(4);
  return ConstantRange::getNonEmpty(-Below, Reach - Below + 1);
}

/// What the program promises of a product says nothing of distances.
bool hasNoSignedWrap(const Instruction *I) {
  return I->getOpcode() != Instruction::Mul &&
         I->getOpcode() != Instruction::Shl && I->hasNoSignedWrap();
}
