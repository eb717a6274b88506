//===- GuardExits.cpp - Restrict loops to the range of their guard --------===//
//
// Restricts a loop to the iterations in which its body isn't skipped, if it
// only skips the first or last ones. The guard compares an induction variable
// with invariant values:
//
//   for (k = -r; k <= r; k++)            for (k = max(-r, -x);
//     if (x + k >= 0 && x + k < w) =>         k <= r && x + k < w; k++)
//       sum += in[x + k] * g[k + r];       sum += in[x + k] * g[k + r];
//
// That saves iterations at the border. Everywhere else, the loads of several
// iterations can be pending together, since there is no branch. Loops with a
// constant trip count are left to the unroller.
//
// Without this, pooling takes twice as long, and filters with a variable radius
// seven times.
//
//===----------------------------------------------------------------------===//

#include "Analysis/WindowLoops.h"
#include "IR/KernelQueries.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Flow/FlowPasses.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace {
class GuardExits : public FunctionPass {
public:
  static char ID;
  GuardExits() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<LoopInfoWrapperPass>();
    KGPU::setPreservesCFG(AU);
  }
};

/// A comparison that has to be true for the body to be executed.
struct Test {
  CmpInst::Predicate Predicate;
  Value *Moving, *Limit; ///< The limit is invariant.
};

/// A loop that tests in its header whether it ends, and then guards that can
/// skip the rest of the iteration.
class GuardedLoop {
public:
  explicit GuardedLoop(const Loop &L) : L(L), Header(*L.getHeader()) {}

  bool run();

private:
  bool match();
  void findGuards();
  void addGuards();
  bool matchCounter();
  bool canSkipIterations(const BasicBlock &From, bool &HasOtherCounters) const;
  bool isInvariant(const Value &V, unsigned Depth = 0) const;
  int getDirection(const Value &V, bool IsSigned, unsigned Depth = 0) const;
  bool addTest(Test T);
  bool addTests(Use &Condition, bool Expected);
  Value *getFirst(const Test &T, IRBuilder<> *B) const;
  Value *copy(Value &V, IRBuilder<> &B) const;

  const Loop &L;
  BasicBlock &Header;
  BranchInst *End = nullptr;
  BasicBlock *Next = nullptr; ///< The latch, to which the guards branch.
  SmallVector<BranchInst *, 4> Guards;
  /// The induction variable, if it is incremented by 1, and the loop ends when
  /// it is larger than a limit.
  PHINode *Counter = nullptr;
  /// Tests that can't become true again, and those that stay true.
  SmallVector<Test, 4> LastTests, FirstTests;
  /// Their results, with the values for which the body is executed.
  SmallVector<std::pair<Use *, bool>, 4> Results;
  /// Invariant conditions.
  SmallVector<std::pair<Use *, bool>, 4> Invariants;
};
} // namespace

char GuardExits::ID;
INITIALIZE_PASS_BEGIN(GuardExits, "kgpu-guard-exits",
                      "Restrict loops to the range of their guard", false,
                      false)
INITIALIZE_PASS_DEPENDENCY(LoopInfoWrapperPass)
INITIALIZE_PASS_END(GuardExits, "kgpu-guard-exits",
                    "Restrict loops to the range of their guard", false, false)

FunctionPass *llvm::createGuardExitsPass() { return new GuardExits; }

//===----------------------------------------------------------------------===//
// Loops
//===----------------------------------------------------------------------===//

static bool hasSideEffects(const BasicBlock &Block) {
  return any_of(Block,
                [](const Instruction &I) { return I.mayHaveSideEffects(); });
}

/// Whether lanes may exchange values, so that they have to execute the same
/// iteration together.
static bool isConvergent(const Loop &L) {
  return any_of(L.blocks(), [](const BasicBlock *Block) {
    return any_of(*Block, [](const Instruction &I) {
      const auto *Call = dyn_cast<CallBase>(&I);
      return Call && Call->isConvergent();
    });
  });
}

/// Finds the branches to the latch before the first side effect.
void GuardedLoop::findGuards() {
  BasicBlock *Body = End->getSuccessor(!L.contains(End->getSuccessor(0)));
  while (Body != Next && Body->getSinglePredecessor() &&
         !hasSideEffects(*Body)) {
    auto *Branch = dyn_cast<BranchInst>(Body->getTerminator());
    if (!Branch || !Branch->isConditional() ||
        (Branch->getSuccessor(0) == Next) == (Branch->getSuccessor(1) == Next))
      return;
    Body = Branch->getSuccessor(Branch->getSuccessor(0) == Next);
    if (!L.contains(Body))
      return;
    Guards.push_back(Branch);
  }
}

bool GuardedLoop::match() {
  End = dyn_cast<BranchInst>(Header.getTerminator());
  Next = L.getLoopLatch();
  if (!End || !End->isConditional() || !Next || !L.getLoopPredecessor() ||
      L.contains(End->getSuccessor(0)) == L.contains(End->getSuccessor(1)) ||
      !Next->getSingleSuccessor() || hasSideEffects(Header) ||
      hasSideEffects(*Next))
    return false;
  findGuards();
  return !Guards.empty();
}

/// Whether the loop has an induction variable whose first value can be larger.
bool GuardedLoop::matchCounter() {
  CmpInst::Predicate Predicate;
  Value *X, *Limit;
  const bool Continues = L.contains(End->getSuccessor(0));
  // Skipped iterations could have ended the loop if the limit changed, and the
  // header could load out of bounds.
  if (!PatternMatch::match(End->getCondition(),
                           m_ICmp(Predicate, m_Value(X), m_Value(Limit))) ||
      !isInvariant(*Limit) || any_of(Header, [](const Instruction &I) {
        return I.mayReadFromMemory();
      }))
    return false;
  auto *Phi = dyn_cast<PHINode>(X);
  if (!Continues)
    Predicate = CmpInst::getInversePredicate(Predicate);
  if (!Phi || Phi->getParent() != &Header || !Phi->getType()->isIntegerTy(32) ||
      (Predicate != CmpInst::ICMP_SLT && Predicate != CmpInst::ICMP_SLE) ||
      !PatternMatch::match(Phi->getIncomingValueForBlock(Next),
                           m_NSWAdd(m_Specific(Phi), m_One())))
    return false;
  Counter = Phi;
  return true;
}

/// Whether iterations that end in \p From only change values that the program
/// doesn't use after the loop. Sets \p HasOtherCounters if these include any
/// but the induction variable.
bool GuardedLoop::canSkipIterations(const BasicBlock &From,
                                    bool &HasOtherCounters) const {
  SmallPtrSet<const Instruction *, 8> Unchanged;
  for (const PHINode &Phi : Header.phis()) {
    const Value *After = Phi.getIncomingValueForBlock(Next);
    const auto *Merged = dyn_cast<PHINode>(After);
    if (After == &Phi || (Merged && Merged->getParent() == Next &&
                          Merged->getIncomingValueForBlock(&From) == &Phi))
      Unchanged.insert(&Phi);
    else
      HasOtherCounters |= &Phi != Counter;
  }
  return all_of(L.blocks(), [&](const BasicBlock *Block) {
    return all_of(*Block, [&](const Instruction &I) {
      return Unchanged.count(&I) || all_of(I.users(), [&](const User *U) {
               return L.contains(cast<Instruction>(U));
             });
    });
  });
}

//===----------------------------------------------------------------------===//
// Tests
//===----------------------------------------------------------------------===//

/// Whether \p V doesn't change. It may be computed in the loop.
bool GuardedLoop::isInvariant(const Value &V, unsigned Depth) const {
  constexpr unsigned MaxDepth = 4;
  const auto *I = dyn_cast<Instruction>(&V);
  return L.isLoopInvariant(&V) ||
         (Depth < MaxDepth && isa<BinaryOperator, CastInst, ICmpInst>(I) &&
          isSafeToSpeculativelyExecute(I) &&
          all_of(I->operands(), [&](const Value *Operand) {
            return isInvariant(*Operand, Depth + 1);
          }));
}

/// Whether \p V grows (1) or shrinks (-1) from iteration to iteration, without
/// wrapping. Returns 0 if that isn't known.
int GuardedLoop::getDirection(const Value &V, bool IsSigned,
                              unsigned Depth) const {
  constexpr unsigned MaxDepth = 4;
  const Value *X, *Y;
  const APInt *C;
  const auto CanWrap = [=](const Value &Sum) {
    const auto *Op = dyn_cast<OverflowingBinaryOperator>(&Sum);
    return !Op || !(IsSigned ? Op->hasNoSignedWrap() : Op->hasNoUnsignedWrap());
  };
  if (const auto *Phi = dyn_cast<PHINode>(&V)) {
    const Value *Step = Phi->getParent() == &Header
                            ? Phi->getIncomingValueForBlock(Next)
                            : nullptr;
    if (!Step || CanWrap(*Step) ||
        !PatternMatch::match(Step, m_Add(m_Specific(Phi), m_APInt(C))) ||
        C->isZero())
      return 0;
    return IsSigned && C->isNegative() ? -1 : 1;
  }
  if (Depth == MaxDepth || CanWrap(V))
    return 0;
  if (PatternMatch::match(&V, m_Mul(m_Value(X), m_StrictlyPositive())))
    return getDirection(*X, IsSigned, Depth + 1);
  const bool IsSub = PatternMatch::match(&V, m_Sub(m_Value(X), m_Value(Y)));
  if (!IsSub && !PatternMatch::match(&V, m_Add(m_Value(X), m_Value(Y))))
    return 0;
  if (isInvariant(*Y))
    return getDirection(*X, IsSigned, Depth + 1);
  return isInvariant(*X)
             ? (IsSub ? -1 : 1) * getDirection(*Y, IsSigned, Depth + 1)
             : 0;
}

/// Returns the first value of the induction variable for which \p T is true, or
/// a smaller one than the loop begins with. Only checks whether that can be
/// computed if \p B is null: the result isn't null then.
Value *GuardedLoop::getFirst(const Test &T, IRBuilder<> *B) const {
  Value *Addend = nullptr;
  const bool IsSum =
                 PatternMatch::match(T.Moving, m_NSWAdd(m_Specific(Counter),
                                                        m_Value(Addend))) ||
                 PatternMatch::match(
                     T.Moving, m_NSWAdd(m_Value(Addend), m_Specific(Counter))),
             IsDifference = PatternMatch::match(
                 T.Moving, m_NSWSub(m_Value(Addend), m_Specific(Counter)));
  if (T.Moving != Counter && !IsSum && !IsDifference)
    return nullptr;
  const bool IsStrict = CmpInst::isStrictPredicate(T.Predicate);
  if (!B) {
    // With a strict comparison, the smallest integer could be skipped. Other
    // tests change the first value later.
    const auto *Start = dyn_cast<ConstantInt>(
        Counter->getIncomingValueForBlock(L.getLoopPredecessor()));
    return IsStrict && (!Start || Start->isMinValue(/*IsSigned=*/true))
               ? nullptr
               : T.Limit;
  }
  // Values that the loop wouldn't have used may be poison.
  Value *First = B->CreateFreeze(copy(*T.Limit, *B));
  if (Addend) {
    Value *Other = B->CreateFreeze(copy(*Addend, *B));
    First = B->CreateBinaryIntrinsic(Intrinsic::ssub_sat, IsSum ? First : Other,
                                     IsSum ? Other : First);
  }
  return IsStrict
             ? B->CreateBinaryIntrinsic(Intrinsic::sadd_sat, First,
                                        ConstantInt::get(First->getType(), 1))
             : First;
}

/// Adds a test to those of the first or last iterations. Returns false if it
/// may change its result repeatedly.
bool GuardedLoop::addTest(Test T) {
  if (const auto *Limit = dyn_cast<ConstantInt>(T.Limit);
      Limit && T.Predicate == CmpInst::ICMP_SGT &&
      !Limit->isMaxValue(/*IsSigned=*/true))
    T = {CmpInst::ICMP_SGE, T.Moving,
         ConstantInt::get(Limit->getType(), Limit->getValue() + 1)};
  const bool IsLess =
      ICmpInst::isLT(T.Predicate) || ICmpInst::isLE(T.Predicate);
  const int Direction =
      getDirection(*T.Moving, ICmpInst::isSigned(T.Predicate));
  if (!Direction)
    return false;
  if ((Direction > 0) == IsLess) {
    LastTests.push_back(T);
    return true;
  }
  if (!Counter || !ICmpInst::isSigned(T.Predicate) || !getFirst(T, nullptr))
    return false;
  FirstTests.push_back(T);
  return true;
}

/// Finds the tests of a conjunction that has to be \p Expected. Returns false
/// if the loop can't be restricted to the iterations in which it is.
bool GuardedLoop::addTests(Use &Condition, bool Expected) {
  Value *X, *Y;
  CmpInst::Predicate Predicate;
  if (isInvariant(*Condition)) {
    if (Counter)
      Invariants.push_back({&Condition, Expected});
    return true;
  }
  auto *I = cast<Instruction>(Condition);
  if (Expected ? PatternMatch::match(I, m_LogicalAnd(m_Value(X), m_Value(Y)))
               : PatternMatch::match(I, m_LogicalOr(m_Value(X), m_Value(Y)))) {
    const bool IsLast = isa<SelectInst>(I) && !Expected;
    return I->hasOneUse() && addTests(I->getOperandUse(0), Expected) &&
           addTests(I->getOperandUse(IsLast ? 2 : 1), Expected);
  }
  if (!PatternMatch::match(I, m_ICmp(Predicate, m_Value(X), m_Value(Y))) ||
      !ICmpInst::isRelational(Predicate) || !X->getType()->isIntegerTy())
    return false;
  if (!Expected)
    Predicate = CmpInst::getInversePredicate(Predicate);
  if (isInvariant(*X)) {
    std::swap(X, Y);
    Predicate = CmpInst::getSwappedPredicate(Predicate);
  }
  Results.push_back({&Condition, Expected});
  if (!isInvariant(*Y))
    return false;
  // A single comparison for both ends of a range.
  if (Predicate == CmpInst::ICMP_ULT && getDirection(*X, /*IsSigned=*/true) &&
      isKnownNonNegative(Y, Header.getModule()->getDataLayout()))
    return addTest({CmpInst::ICMP_SLT, X, Y}) &&
           addTest(
               {CmpInst::ICMP_SGE, X, Constant::getNullValue(X->getType())});
  return addTest({Predicate, X, Y});
}

//===----------------------------------------------------------------------===//
// Rewriting
//===----------------------------------------------------------------------===//

/// Copies the part of \p V that is computed after \p B.
Value *GuardedLoop::copy(Value &V, IRBuilder<> &B) const {
  auto *I = dyn_cast<Instruction>(&V);
  if (!I || !L.contains(I) || I->getParent() == B.GetInsertBlock())
    return &V;
  Instruction *Copy = I->clone();
  for (Use &Operand : Copy->operands())
    Operand.set(copy(*Operand, B));
  return B.Insert(Copy);
}

/// Finds the tests of the guards up to the first that can't be removed.
void GuardedLoop::addGuards() {
  bool HasOtherCounters = false;
  for (BranchInst *Guard : Guards) {
    const size_t NumLast = LastTests.size(), NumFirst = FirstTests.size(),
                 NumResults = Results.size(), NumInvariants = Invariants.size();
    if (canSkipIterations(*Guard->getParent(), HasOtherCounters) &&
        !(HasOtherCounters && NumFirst + NumInvariants)) {
      if (HasOtherCounters)
        Counter = nullptr;
      if (addTests(Guard->getOperandUse(0), Guard->getSuccessor(1) == Next))
        continue;
    }
    LastTests.truncate(NumLast);
    FirstTests.truncate(NumFirst);
    Results.truncate(NumResults);
    Invariants.truncate(NumInvariants);
    return;
  }
}

bool GuardedLoop::run() {
  if (!match() || KGPU::matchWindowLoop(L).TripCount)
    return false;
  matchCounter();
  addGuards();
  if ((LastTests.empty() && FirstTests.empty()) || isConvergent(L))
    return false;
  IRBuilder<> B(L.getLoopPredecessor()->getTerminator());
  for (const Test &T : FirstTests) {
    const int Start = Counter->getBasicBlockIndex(L.getLoopPredecessor());
    Counter->setIncomingValue(
        Start, B.CreateBinaryIntrinsic(Intrinsic::smax,
                                       Counter->getIncomingValue(Start),
                                       getFirst(T, &B)));
  }
  // The loop ends at once.
  for (const auto &[Condition, Expected] : Invariants) {
    const int Start = Counter->getBasicBlockIndex(L.getLoopPredecessor());
    Value *First = Counter->getIncomingValue(Start),
          *Last = ConstantInt::get(
              First->getType(),
              APInt::getSignedMaxValue(First->getType()->getIntegerBitWidth())),
          *Result = B.CreateFreeze(copy(**Condition, B));
    Counter->setIncomingValue(Start,
                              B.CreateSelect(Result, Expected ? First : Last,
                                             Expected ? Last : First));
    Condition->set(B.getInt1(Expected));
  }
  const bool Continues = L.contains(End->getSuccessor(0));
  B.SetInsertPoint(End);
  for (const Test &T : LastTests) {
    Value *Moving = copy(*T.Moving, B), *Limit = copy(*T.Limit, B),
          *Old = End->getCondition();
    End->setCondition(
        Continues
            ? B.CreateLogicalAnd(Old, B.CreateICmp(T.Predicate, Moving, Limit))
            : B.CreateLogicalOr(
                  Old, B.CreateICmp(CmpInst::getInversePredicate(T.Predicate),
                                    Moving, Limit)));
  }
  for (const auto &[Result, Expected] : Results)
    Result->set(B.getInt1(Expected));
  return true;
}

bool GuardExits::runOnFunction(Function &F) {
  if (skipFunction(F) || !KGPU::isOpenclKernelFunction(F))
    return false;
  bool Changed = false;
  for (const Loop *L :
       getAnalysis<LoopInfoWrapperPass>().getLoopInfo().getLoopsInPreorder())
    Changed |= GuardedLoop(*L).run();
  return Changed;
}
