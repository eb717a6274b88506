//===- BranchSinking.cpp - Sink arithmetic to the lanes that need it ------===//
//
// Moves long computations to the only side of a branch that uses the result,
// and turns selects between such a result and another value into a branch:
//
//   m = median(v);               if (x > limit) {
//   y = x > limit ? m : x;   ->    m = median(v);
//                                  y = m;
//                                } else
//                                  y = x;
//
// Waves without a lane that needs the result skip the computation. Loads remain
// above the branch, where they wait together with others.
//
// Code above the branch fills idle issue slots between dependent instructions,
// and each branch takes time, too. So the pass only moves code that takes far
// longer than what a wave loses if some of its lanes need the result after all.
//
// Only kernels are changed, not the functions that they call: these are inlined
// later, and the calls of a math function share more arithmetic without
// branches.
//
// Without this, a kernel that replaces outliers with the median of their
// neighbours takes 3.3 times as long.
//
//===----------------------------------------------------------------------===//

#include "Chip/Latencies.h"
#include "Passes.h"
#include "Transforms/Flow/FlowPasses.h"
#include "Transforms/Flow/SpeculativeLoads.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace {

class BranchSinking : public FunctionPass {
public:
  static char ID;
  BranchSinking() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;

private:
  bool sinkToSuccessors(BranchInst &Branch);
  bool splitAtSelect(BasicBlock &Block);

  /// Computed for the first branch with enough instructions to sink.
  Optional<DominatorTree> Dominators;
  Optional<LoopInfo> Loops;
  /// Limits the time for chains of selects, each of which may need all previous
  /// ones.
  unsigned StepsLeft;
};

/// Instructions of a block that compute some results, and nothing else.
class ExclusiveWork {
public:
  explicit ExclusiveWork(const BasicBlock &Block) : Block(Block) {}
  /// Adds \p V, with its exclusive operands, after the call for its last use.
  void addUse(Value &V);
  /// Whether skipping the work saves far more than a branch costs, which is
  /// \p BranchCost, in a block that takes \p BlockSlots.
  bool isProfitableToSink(unsigned BlockSlots, unsigned BranchCost) const;
  void moveBefore(Instruction &Position) const;
  size_t size() const { return Instrs.size(); }
  bool isLong() const { return Slots >= MinSlots; }
  /// Whether other code of the block can run between dependent instructions.
  bool hasIdleSlots() const { return Latency > Slots; }

private:
  static constexpr unsigned MinSlots = 8;

  struct PendingValue {
    unsigned UsesLeft;
    /// Cycles from its result to the end of the work.
    unsigned Latency;
  };

  void countUse(Value &V, unsigned LatencyOfUser);
  void addOperands();

  const BasicBlock &Block;
  /// Users before their operands.
  SmallVector<Instruction *, 32> Instrs;
  /// The first instructions, whose operands have been counted.
  size_t NumFinished = 0;
  SmallDenseMap<Instruction *, PendingValue, 32> Pending;
  unsigned Slots = 0;
  unsigned NumSelects = 0;
  /// Cycles of the longest chain of dependent instructions.
  unsigned Latency = 0;
};

} // namespace

char BranchSinking::ID;
INITIALIZE_PASS(BranchSinking, "kgpu-branch-sinking",
                "Sink arithmetic to the lanes that need it", false, false)

FunctionPass *llvm::createBranchSinkingPass() { return new BranchSinking; }

//===----------------------------------------------------------------------===//
// Cost
//===----------------------------------------------------------------------===//

/// Issue slots of the arithmetic in \p I.
static unsigned getSlots(const Instruction &I) {
  if (I.getType()->isVoidTy() ||
      isa<PHINode, BitCastInst, GetElementPtrInst, ExtractElementInst,
          InsertElementInst, LoadInst>(I))
    return 0;
  const auto *Vector = dyn_cast<FixedVectorType>(I.getType());
  return Vector ? Vector->getNumElements() : 1;
}

static unsigned getSlots(const BasicBlock &Block) {
  unsigned Slots = 0;
  for (const Instruction &I : Block)
    Slots += getSlots(I);
  return Slots;
}

void ExclusiveWork::addUse(Value &V) {
  countUse(V, /*LatencyOfUser=*/0);
  addOperands();
}

void ExclusiveWork::countUse(Value &V, unsigned LatencyOfUser) {
  auto *I = dyn_cast<Instruction>(&V);
  if (!I || I->getParent() != &Block || isa<PHINode>(I) ||
      !KGPU::isSpeculatable(*I))
    return;
  PendingValue &Value = Pending.insert({I, {I->getNumUses(), 0}}).first->second;
  Value.Latency = std::max(Value.Latency, LatencyOfUser);
  if (!--Value.UsesLeft)
    Instrs.push_back(I);
}

void ExclusiveWork::addOperands() {
  for (; NumFinished != Instrs.size(); ++NumFinished) {
    Instruction &I = *Instrs[NumFinished];
    unsigned Cycles = Pending.lookup(&I).Latency;
    if (const unsigned Own = getSlots(I)) {
      Slots += Own;
      Cycles += std::max(Own, KGPU::Latency::ALU);
    }
    Latency = std::max(Latency, Cycles);
    NumSelects += isa<SelectInst>(I);
    for (Value *Operand : I.operands())
      countUse(*Operand, Cycles);
  }
}

bool ExclusiveWork::isProfitableToSink(unsigned BlockSlots,
                                       unsigned BranchCost) const {
  constexpr unsigned MinGain = 3;
  const unsigned Cycles = std::max(Slots, Latency),
                 FilledSlots = std::min(Cycles - Slots, BlockSlots - Slots);
  // Most lanes need some of a chain of conditional updates, such as a running
  // maximum. It consists of selects, and has much code beside it.
  constexpr unsigned SlotsPerSelect = 8;
  if (FilledSlots > Slots / 2 || NumSelects > Slots / SlotsPerSelect)
    return false;
  return isLong() && Cycles >= MinGain * (FilledSlots + BranchCost);
}

void ExclusiveWork::moveBefore(Instruction &Position) const {
  Instruction *Next = &Position;
  for (Instruction *I : Instrs) {
    I->moveBefore(Next);
    Next = I;
  }
}

//===----------------------------------------------------------------------===//
// Special values
//===----------------------------------------------------------------------===//

/// Whether \p Condition only finds NaNs, which few lanes have.
static bool isNaNTest(const Value &Condition) {
  const auto *Compare = dyn_cast<FCmpInst>(&Condition);
  return Compare && (Compare->getPredicate() == CmpInst::FCMP_UNO ||
                     Compare->getPredicate() == CmpInst::FCMP_ORD);
}

/// Whether \p V is the result of a function for arguments out of its range,
/// which few lanes have.
static bool isOverflow(const Value &V) {
  if (const auto *Select = dyn_cast<SelectInst>(&V))
    return isa<ConstantFP>(Select->getTrueValue()) &&
           isOverflow(*Select->getTrueValue());
  const auto *Constant = dyn_cast<ConstantFP>(&V);
  return Constant && !Constant->getValueAPF().isFinite();
}

//===----------------------------------------------------------------------===//
// Branches
//===----------------------------------------------------------------------===//

/// Whether \p Condition depends on a load. Most lanes pass other tests, such as
/// bounds checks.
static bool dependsOnLoad(Value &Condition) {
  constexpr size_t MaxSteps = 16;
  SmallSetVector<Value *, MaxSteps> Chain;
  Chain.insert(&Condition);
  for (size_t I = 0; I != Chain.size() && I != MaxSteps; ++I) {
    if (isa<LoadInst>(Chain[I]))
      return true;
    if (const auto *Instr = dyn_cast<Instruction>(Chain[I]))
      Chain.insert(Instr->op_begin(), Instr->op_end());
  }
  return false;
}

bool BranchSinking::sinkToSuccessors(BranchInst &Branch) {
  constexpr unsigned BranchCost = 6;
  BasicBlock &Block = *Branch.getParent();
  if (isNaNTest(*Branch.getCondition()) ||
      none_of(Branch.successors(), [&](const BasicBlock *Succ) {
        return Succ->getSinglePredecessor() == &Block;
      }))
    return false;
  SmallVector<Use *, 16> Results;
  ExclusiveWork All(Block);
  for (Instruction &I : reverse(Block))
    for (Use &U : I.uses())
      if (cast<Instruction>(U.getUser())->getParent() != &Block) {
        Results.push_back(&U);
        All.addUse(I);
      }
  if (!All.isLong())
    return false;
  bool Changed = false;
  for (BasicBlock *Succ : Branch.successors()) {
    if (Succ->getSinglePredecessor() != &Block)
      continue;
    if (!Dominators) {
      Dominators.emplace(*Block.getParent());
      Loops.emplace(*Dominators);
    }
    if (Loops->getLoopFor(Succ) != Loops->getLoopFor(&Block))
      continue;
    ExclusiveWork Work(Block);
    for (const Use *U : Results)
      if (Dominators->dominates(BasicBlockEdge(&Block, Succ), *U))
        Work.addUse(**U);
    if (!Work.isLong() ||
        !Work.isProfitableToSink(getSlots(Block), BranchCost) ||
        (Work.hasIdleSlots() && !dependsOnLoad(*Branch.getCondition())))
      continue;
    Work.moveBefore(*Succ->getFirstInsertionPt());
    Changed = true;
  }
  return Changed;
}

//===----------------------------------------------------------------------===//
// Selects
//===----------------------------------------------------------------------===//

/// \p Last and the independent selects with the same condition directly before
/// it.
static SmallVector<SelectInst *, 4> getSelects(SelectInst &Last) {
  SmallVector<SelectInst *, 4> Selects = {&Last};
  while (auto *Select =
             dyn_cast_or_null<SelectInst>(Selects.back()->getPrevNode())) {
    if (Select->getCondition() != Last.getCondition() ||
        any_of(Select->users(),
               [&](const User *U) { return is_contained(Selects, U); }))
      break;
    Selects.push_back(Select);
  }
  return Selects;
}

/// Returns the position in their block before which a branch can replace
/// \p Selects: their first user, or the terminator. Returns null if that would
/// separate the loads before it from later ones, which wait together now.
static Instruction *findSplitPosition(ArrayRef<SelectInst *> Selects) {
  Instruction *Position = nullptr;
  SmallPtrSet<const Value *, 16> Dependent(Selects.begin(), Selects.end());
  for (Instruction &I : make_range(std::next(Selects.front()->getIterator()),
                                   Selects.front()->getParent()->end())) {
    const bool Depends = any_of(
        I.operands(), [&](const Value *V) { return Dependent.count(V); });
    if (Depends)
      Dependent.insert(&I);
    if (!Position && (Depends || I.isTerminator()))
      Position = &I;
    if (Position && !Depends && I.mayReadFromMemory() && !I.mayWriteToMemory())
      return nullptr;
  }
  return Position;
}

/// Replaces \p Selects with a branch before \p Position, whose side for their
/// operands \p Index computes \p Work.
static void replaceSelects(ArrayRef<SelectInst *> Selects, unsigned Index,
                           const ExclusiveWork &Work, Instruction &Position) {
  BasicBlock *Before = Selects.front()->getParent();
  // A branch on poison would be undefined, unlike a select.
  Value *Condition =
      IRBuilder<>(&Position).CreateFreeze(Selects.front()->getCondition());
  Instruction *End =
      SplitBlockAndInsertIfThen(Condition, &Position, /*Unreachable=*/false);
  if (Index == 2)
    cast<BranchInst>(Before->getTerminator())->swapSuccessors();
  Work.moveBefore(*End);
  for (SelectInst *Select : Selects) {
    PHINode *Phi = PHINode::Create(Select->getType(), 2, "",
                                   &Position.getParent()->front());
    Phi->addIncoming(Select->getOperand(Index), End->getParent());
    Phi->addIncoming(Select->getOperand(3 - Index), Before);
    Phi->takeName(Select);
    Select->replaceAllUsesWith(Phi);
    Select->eraseFromParent();
  }
}

/// Replaces the last selects in \p Block for which that is profitable.
bool BranchSinking::splitAtSelect(BasicBlock &Block) {
  constexpr unsigned BranchCost = 7;
  Optional<unsigned> BlockSlots;
  for (Instruction &I : reverse(Block)) {
    auto *Last = dyn_cast<SelectInst>(&I);
    if (!Last || !Last->getCondition()->getType()->isIntegerTy() ||
        isNaNTest(*Last->getCondition()))
      continue;
    const SmallVector<SelectInst *, 4> Selects = getSelects(*Last);
    for (const unsigned Index : {1, 2}) {
      ExclusiveWork Work(Block);
      for (SelectInst *Select : Selects)
        if (!isOverflow(*Select->getOperand(3 - Index)))
          Work.addUse(*Select->getOperand(Index));
      if (Work.size() > StepsLeft)
        return false;
      StepsLeft -= Work.size();
      if (!Work.isLong())
        continue;
      if (!BlockSlots)
        BlockSlots = getSlots(Block);
      if (!Work.isProfitableToSink(*BlockSlots, BranchCost))
        continue;
      Instruction *Position = findSplitPosition(Selects);
      if (!Position)
        return false;
      replaceSelects(Selects, Index, Work, *Position);
      return true;
    }
  }
  return false;
}

bool BranchSinking::runOnFunction(Function &F) {
  constexpr unsigned MaxSteps = 1 << 14;
  if (F.getCallingConv() != CallingConv::SPIR_KERNEL || skipFunction(F))
    return false;
  bool Changed = false;
  Dominators.reset();
  Loops.reset();
  StepsLeft = MaxSteps;
  for (BasicBlock &Block : F)
    if (auto *Branch = dyn_cast<BranchInst>(Block.getTerminator());
        Branch && Branch->isConditional())
      Changed |= sinkToSuccessors(*Branch);
  for (BasicBlock &Block : make_early_inc_range(reverse(F)))
    while (splitAtSelect(Block))
      Changed = true;
  return Changed;
}
