//===- FloatUses.cpp - Whether uses distinguish special numbers -----------===//

#include "CodeGen/Prepare/Selection/FloatUses.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

/// Whether \p V is never -0.0, if that holds for the PHI nodes in \p Assumed.
/// A sum is only -0.0 if both operands are.
static bool isNeverNegativeZero(const Value *V,
                                SmallVectorImpl<const Value *> &Assumed) {
  constexpr unsigned MaxPhis = 4;
  // Longer chains are the copies of an unrolled sum.
  for (unsigned Left = 64; Left && match(V, m_FAdd(m_Value(), m_Value()));
       --Left) {
    const auto *Sum = cast<User>(V);
    if (isa<ConstantFP>(Sum->getOperand(1)))
      return !match(Sum->getOperand(1), m_NegZeroFP());
    const bool IsFirst =
        isa<PHINode>(Sum->getOperand(0)) ||
        match(Sum->getOperand(0), m_FAdd(m_Value(), m_Value()));
    V = Sum->getOperand(!IsFirst);
  }
  if (isa<ConstantFP>(V))
    return !match(V, m_NegZeroFP());
  const Value *X;
  if (isa<SIToFPInst, UIToFPInst>(V) || is_contained(Assumed, V) ||
      match(V, m_FAbs(m_Value())) ||
      (match(V, m_FMul(m_Value(X), m_Value())) &&
       match(V, m_FMul(m_Value(), m_Specific(X)))))
    return true;
  const auto *Phi = dyn_cast<PHINode>(V);
  if (!Phi || Assumed.size() == MaxPhis)
    return false;
  Assumed.push_back(Phi);
  return all_of(Phi->incoming_values(), [&](const Value *Incoming) {
    return isNeverNegativeZero(Incoming, Assumed);
  });
}

bool KGPU::ignoreSignOfZero(const Value &V) {
  return all_of(V.users(), [&](const User *U) {
    if (isa<FCmpInst>(U))
      return true;
    SmallVector<const Value *, 4> Assumed;
    return match(U, m_FAdd(m_Value(), m_Value())) &&
           isNeverNegativeZero(U->getOperand(U->getOperand(0) == &V), Assumed);
  });
}

/// Whether \p Compare only selects \p V if that is a NaN, as comparisons with a
/// limit do.
static bool selectsNaN(const FCmpInst &Compare, const Value &V) {
  const auto *Select =
      Compare.hasOneUse() ? dyn_cast<SelectInst>(Compare.user_back()) : nullptr;
  return Select && (CmpInst::isOrdered(Compare.getPredicate())
                        ? Select->getFalseValue()
                        : Select->getTrueValue()) == &V;
}

bool KGPU::ignoreNaN(const Value &V, unsigned MaxDepth) {
  return all_of(V.users(), [&](const User *U) {
    if (isa<FPToSIInst, FPToUIInst>(U))
      return true;
    if (const auto *Compare = dyn_cast<FCmpInst>(U))
      return selectsNaN(*Compare, V);
    // These return a NaN, or don't depend on V.
    const bool ReturnsNaN = isa<SelectInst>(U) ||
                            (isa<BinaryOperator>(U) && isa<FPMathOperator>(U));
    return ReturnsNaN && MaxDepth && ignoreNaN(*U, MaxDepth - 1);
  });
}
