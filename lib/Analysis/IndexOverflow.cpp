//===- IndexOverflow.cpp - Overflow in index arithmetic -------------------===//

#include "Analysis/IndexOverflow.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

static bool canLoseBits(const Operator &Operation, const DataLayout &DL) {
  const Value *X = Operation.getOperand(0), *Y = Operation.getOperand(1);
  switch (Operation.getOpcode()) {
  case Instruction::Add:
    return computeOverflowForSignedAdd(X, Y, DL) !=
           OverflowResult::NeverOverflows;
  case Instruction::Sub:
    return computeOverflowForSignedSub(X, Y, DL, nullptr, nullptr, nullptr) !=
           OverflowResult::NeverOverflows;
  case Instruction::Mul:
    return computeOverflowForSignedMul(X, Y, DL, nullptr, nullptr, nullptr) !=
           OverflowResult::NeverOverflows;
  default:
    const APInt *Bits;
    return !match(Y, m_APInt(Bits)) || Bits->uge(ComputeNumSignBits(X, DL));
  }
}

bool KGPU::canOverflow(const Value &V, unsigned Bits, const DataLayout &DL) {
  const auto *Operation = dyn_cast<OverflowingBinaryOperator>(&V);
  if (!Operation)
    return false;
  const unsigned Width = V.getType()->getScalarSizeInBits();
  // nsw refers to the type of V, which may be wider than an address.
  return (Width > Bits && ComputeNumSignBits(&V, DL) <= Width - Bits) ||
         (!Operation->hasNoSignedWrap() && canLoseBits(*Operation, DL));
}
