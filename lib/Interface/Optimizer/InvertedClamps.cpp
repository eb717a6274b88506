//===- InvertedClamps.cpp - Swap selects that InstCombine takes for clamps ===//
//
// InstCombine replaces this select by a clamp of x to 0 and 255, although it
// keeps the values outside of the range instead of those inside:
//
//   x > 255u ? x : x < 128 ? 0 : 255
//
// It does so only for "greater than". This file creates the equivalent select
// that InstCombine gets right:
//
//   x < 256u ? (x < 128 ? 0 : 255) : x
//
//===----------------------------------------------------------------------===//

#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/InstCombine/InstCombiner.h"

using namespace llvm;
using namespace llvm::PatternMatch;

#define VISIT(PREFIX)                                                          \
  PREFIX##_ZN4llvm16InstCombinerImpl15visitSelectInstERNS_10SelectInstE

extern "C" Instruction *VISIT(__real_)(void *Combiner, SelectInst &Select);

/// Whether \p Select returns x where its condition is true, and otherwise
/// compares x with a constant. \p Compared, an operand of the condition, has to
/// be x, too, or x + constant.
static bool keepsOutside(const SelectInst &Select, Value *Compared) {
  ICmpInst::Predicate Relation;
  Value *X;
  return match(Select.getFalseValue(),
               m_Select(m_ICmp(Relation, m_Value(X), m_Constant()), m_Value(),
                        m_Value())) &&
         ICmpInst::isSigned(Relation) &&
         match(Select.getTrueValue(),
               m_CombineOr(m_Specific(X), m_Trunc(m_Specific(X)))) &&
         match(Compared,
               m_CombineOr(m_Specific(X), m_Add(m_Specific(X), m_Constant())));
}

extern "C" Instruction *VISIT(__wrap_)(void *Combiner, SelectInst &Select) {
  ICmpInst::Predicate Relation;
  Value *Compared;
  Constant *Limit;
  if (!match(Select.getCondition(), m_OneUse(m_ICmp(Relation, m_Value(Compared),
                                                    m_Constant(Limit)))) ||
      Relation != ICmpInst::ICMP_UGT || !keepsOutside(Select, Compared))
    return VISIT(__real_)(Combiner, Select);
  const auto Inverse = InstCombiner::getFlippedStrictnessPredicateAndConstant(
      ICmpInst::ICMP_ULE, Limit);
  if (!Inverse)
    return VISIT(__real_)(Combiner, Select);
  auto *Compare = cast<ICmpInst>(Select.getCondition());
  Compare->setPredicate(Inverse->first);
  Compare->setOperand(1, Inverse->second);
  Select.swapValues();
  Select.swapProfMetadata();
  return &Select;
}
