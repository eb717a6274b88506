//===- ConditionalUpdates.cpp - Conditions that replace a variable --------===//

#include "Transforms/Unroll/Searches/ConditionalUpdates.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;
using KGPU::Fact;
using KGPU::Update;

/// More conditions than these are left as they are.
static constexpr unsigned MaxFacts = 6;

/// Adds to \p Facts what has to hold for \p F. Returns false if there are too
/// many, or if they contradict each other.
static bool addFacts(Fact F, SmallVectorImpl<Fact> &Facts) {
  // Open holds conditions still to be split. A negation flips the expected value, and only a true
  // "and" or a false "or" settles both operands: if !(a || !b) has to hold, the facts are that a
  // is false and b is true. Other conditions are kept whole.
  SmallVector<Fact, 4> Open = {F};
  while (!Open.empty()) {
    const Fact Next = Open.pop_back_val();
    Value *A, *B;
    if (match(Next.Condition, m_Not(m_Value(A))))
      Open.push_back({A, !Next.IsTrue});
    else if (Next.IsTrue
                 ? match(Next.Condition, m_LogicalAnd(m_Value(A), m_Value(B)))
                 : match(Next.Condition, m_LogicalOr(m_Value(A), m_Value(B))))
      Open.append({{B, Next.IsTrue}, {A, Next.IsTrue}});
    else if (!is_contained(Facts, Next))
      Facts.push_back(Next);
    // Pending conditions count even if they turn out to be duplicates, so this may give up early.
    if (Facts.size() + Open.size() > MaxFacts ||
        is_contained(Facts, Fact{Next.Condition, !Next.IsTrue}))
      return false;
  }
  return true;
}

SelectInst *KGPU::getNextSelect(const Loop &L, const PHINode &Phi) {
  auto *Next =
      dyn_cast<SelectInst>(Phi.getIncomingValueForBlock(L.getLoopLatch()));
  return Next && L.contains(Next) &&
                 Next->getCondition()->getType()->isIntegerTy() &&
                 all_of(Next->users(),
                        [&](const User *U) {
                          // Uses after the loop are allowed: RunningMaxima replaces them together
                          // with the one in Phi.
                          return U == &Phi || !L.contains(cast<Instruction>(U));
                        })
             ? Next
             : nullptr;
}

Update KGPU::findUpdate(const Loop &L, PHINode &Phi) {
  const Update None = {&Phi, nullptr, {}, {}};
  Update Found = None;
  // Goes from the outermost select inwards. An inner one may have no use besides the select around
  // it.
  for (SelectInst *Select = getNextSelect(L, Phi);
       Select && (Found.Selects.empty() || Select->hasOneUse());
       Select = dyn_cast<SelectInst>(Found.New)) {
    const bool IsKeptIfTrue = Select->getTrueValue() == &Phi;
    // Neither operand is the old value, so this select is itself the new value. If it is the
    // first, New stays null and Facts empty.
    if (!IsKeptIfTrue && Select->getFalseValue() != &Phi)
      break;
    // addFacts may have added some facts before it fails, so the outer selects are given up as
    // well.
    if (!addFacts({Select->getCondition(), !IsKeptIfTrue}, Found.Facts))
      return None;
    Found.Selects.push_back(Select);
    Found.New = IsKeptIfTrue ? Select->getFalseValue() : Select->getTrueValue();
  }
  return Found;
}

static Optional<bool>
isConditionTrue(const Value &V,
                function_ref<Optional<bool>(const Value &)> IsTrue,
                unsigned Depth = 0) {
  // Both operands are visited, so this limits the work to 1 + 2 + 4 + 8 + 16 = 31 calls of IsTrue.
  constexpr unsigned MaxDepth = 4;
  if (const Optional<bool> Known = IsTrue(V))
    return Known;
  const Value *A, *B;
  if (Depth == MaxDepth)
    return None;
  if (match(&V, m_Not(m_Value(A)))) {
    const Optional<bool> Inverse = isConditionTrue(*A, IsTrue, Depth + 1);
    return Inverse ? Optional<bool>(!*Inverse) : None;
  }
  const bool IsAnd = match(&V, m_LogicalAnd(m_Value(A), m_Value(B)));
  if (!IsAnd && !match(&V, m_LogicalOr(m_Value(A), m_Value(B))))
    return None;
  const Optional<bool> First = isConditionTrue(*A, IsTrue, Depth + 1),
                       Second = isConditionTrue(*B, IsTrue, Depth + 1);
  // One operand may decide.
  if (First == !IsAnd || Second == !IsAnd)
    return !IsAnd;
  // If both are known here, both are true for an "and" and false for an "or", which equals IsAnd.
  return First && Second ? Optional<bool>(IsAnd) : None;
}

Value *KGPU::getSelected(Value *V,
                         function_ref<Optional<bool>(const Value &)> IsTrue) {
  // Stops at the first select with an unknown condition and returns that select, not null.
  while (auto *Select = dyn_cast<SelectInst>(V)) {
    const Optional<bool> Known =
        isConditionTrue(*Select->getCondition(), IsTrue);
    if (!Known)
      break;
    V = *Known ? Select->getTrueValue() : Select->getFalseValue();
  }
  return V;
}

// The result is null if there are no facts, so createMasked checks for that first.
Value *KGPU::createCondition(IRBuilder<> &B, ArrayRef<Fact> Facts) {
  Value *All = nullptr;
  for (const Fact &F : Facts) {
    Value *Holds = F.IsTrue ? F.Condition : B.CreateNot(F.Condition);
    // The logical form ignores a poison operand if an earlier fact is false, as the nested selects
    // do.
    All = All ? B.CreateLogicalAnd(All, Holds) : Holds;
  }
  return All;
}
