//===- BranchFusion.cpp - Branch fusion: arms that differ only in numbers -===//
//
// The lanes of a wave run the cases of a switch one after the other, or those
// of a chain of tests, and wait wherever one decides by what it has read. Where
// three or more only differ in numbers, such as the index of a load, they keep
// the choice of these, and one does the work for all:
//
//   left:                            left:
//     %i = sub %x, 1                   %i = sub %x, 1
//     %a = load %row + %i              br label %both
//     ...                            above:
//     br label %end                    %j = sub %x, %w
//   above:                     =>      br label %both
//     %j = sub %x, %w                both:
//     %b = load %row + %j              %k = phi [ %i, %left ], [ %j, %above ]
//     ...                              %a = load %row + %k
//     br label %end                    ...
//   end:                               br label %end
//
// Each lane reads and writes what it did before.
//
// Without this, a switch whose cases read different neighbours takes x 1.4 of
// the slots.
//
//===----------------------------------------------------------------------===//

#include "Analysis/Uniformity.h"
#include "Chip/ModuleInfo.h"
#include "IR/AddressSpaces.h"
#include "IR/Metadata/NamedSpaces.h"
#include "Passes.h"
#include "Transforms/Flow/FlowPasses.h"
#include "Transforms/Flow/SpeculativeLoads.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/DomTreeUpdater.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace {

class BranchFusion : public FunctionPass {
public:
  static char ID;
  BranchFusion() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addPreserved<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addPreserved<LoopInfoWrapperPass>();
  }
};

} // namespace

char BranchFusion::ID;
INITIALIZE_PASS_BEGIN(BranchFusion, "kgpu-branch-fusion",
                      "Arms that do the same with other numbers", false, false)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_DEPENDENCY(LoopInfoWrapperPass)
INITIALIZE_PASS_END(BranchFusion, "kgpu-branch-fusion",
                    "Arms that do the same with other numbers", false, false)

FunctionPass *llvm::createBranchFusionPass() { return new BranchFusion; }

namespace {

/// Blocks, instructions or operands in the same place of all arms.
using Row = SmallVector<Value *, 4>;

/// Arms that begin in blocks without phis, and lead to the same blocks.
class FusedArms {
public:
  explicit FusedArms(ArrayRef<BasicBlock *> Starts)
      : Starts(Starts.begin(), Starts.end()) {}

  /// Whether they are equal but for numbers. Has to be asked first.
  bool match();
  /// Whether lanes read apart from each other, and not one place for all.
  bool readApart(const KGPU::Uniformity &Lanes) const;
  /// Leaves the first one, and what the others need to choose their numbers.
  void join(DomTreeUpdater &DTU, LoopInfo &LI);

private:
  bool matchSteps(const Row &Blocks);
  bool matchEnds(const Row &Blocks);
  bool matchOperands(const Row &Steps);
  bool matchValues(Use &U, const Row &Values);
  bool areEqual(const Row &Values);
  bool choose(Use &U, const Row &Values);
  bool isEarly(const Value *V, unsigned &Steps) const;
  Value *cloneComputation(Value *V, Instruction &Before);
  void createChoices(BasicBlock &Whole);
  void removeOthers(ArrayRef<BasicBlock *> Rests, BasicBlock &Whole,
                    DomTreeUpdater &DTU, LoopInfo &LI);

  SmallVector<BasicBlock *, 4> Starts;
  /// By the block or instruction of the first arm. Empty for those that turned
  /// out to differ.
  MapVector<Value *, Row> Equal;
  /// The numbers that differ, and where the first arm uses them.
  SmallVector<std::pair<Row, SmallVector<Use *, 2>>, 4> Choices;
  /// All blocks of all arms.
  SmallPtrSet<const BasicBlock *, 16> Inside;
  /// Blocks that more ways lead to than were found so far, with their number.
  DenseMap<BasicBlock *, unsigned> Open;
  SmallVector<BasicBlock *, 4> Ready;
};

} // namespace

//===----------------------------------------------------------------------===//
// Comparison
//===----------------------------------------------------------------------===//

static bool isSame(const Row &Values) {
  return all_of(drop_begin(Values), [&](Value *V) { return V == Values[0]; });
}

/// Whether \p I has to stay where it is in its arm.
static bool isStep(const Instruction &I) {
  return !KGPU::isSpeculatable(I) && !isa<DbgInfoIntrinsic>(I);
}

/// Private arrays have to keep constant indexes, and constants their registers.
static bool isShared(const Instruction &Access) {
  const Value &Pointer = *getLoadStorePointerOperand(&Access);
  const unsigned Space = KGPU::getMemorySpace(
      *Access.getModule(), Pointer.getType()->getPointerAddressSpace());
  return Space == GLOBAL_ADDR_SPACE || Space == LOCAL_ADDR_SPACE;
}

/// Whether one \p Step may do the work of several.
static bool isPlain(const Instruction &Step) {
  switch (Step.getOpcode()) {
  case Instruction::Br:
    return !Step.hasMetadataOtherThanDebugLoc();
  case Instruction::Load:
    return cast<LoadInst>(Step).isSimple() && isShared(Step);
  case Instruction::Store:
    return cast<StoreInst>(Step).isSimple() && isShared(Step);
  default:
    return isa<PHINode>(Step) || Step.isBinaryOp();
  }
}

static bool doSame(const Row &Steps) {
  const auto *First = cast<Instruction>(Steps[0]);
  return all_of(drop_begin(Steps), [&](const Value *V) {
    const auto *Other = dyn_cast<Instruction>(V);
    return Other && Other->isSameOperationAs(
                        First, Instruction::CompareIgnoringAlignment);
  });
}

static Row getOperands(const Row &Steps, unsigned Number) {
  Row Values;
  for (Value *Step : Steps)
    Values.push_back(cast<Instruction>(Step)->getOperand(Number));
  return Values;
}

/// Whether operand \p Number of \p I may come from a variable at no cost.
static bool mayVary(const Instruction &I, unsigned Number, const Row &Values) {
  const bool HasConstant =
      any_of(Values, [](const Value *V) { return isa<Constant>(V); });
  if (HasConstant && (isa<CallBase>(I) || isa<ExtractElementInst>(I) ||
                      isa<InsertElementInst>(I) || I.isIntDivRem()))
    return false;
  return canReplaceOperandWithVariable(&I, Number);
}

bool FusedArms::isEarly(const Value *V, unsigned &Steps) const {
  const auto *I = dyn_cast<Instruction>(V);
  if (!I || !Inside.count(I->getParent()))
    return true;
  return Steps-- && KGPU::isSpeculatable(*I) &&
         all_of(I->operands(),
                [&](const Value *Of) { return isEarly(Of, Steps); });
}

/// Lets the arms choose what the first one reads at \p U.
bool FusedArms::choose(Use &U, const Row &Values) {
  constexpr unsigned MostChoices = 8, MostSteps = 4;
  if (U->getType()->isPointerTy() || !all_of(Values, [&](const Value *V) {
        unsigned Steps = MostSteps;
        return isEarly(V, Steps);
      }))
    return false;
  auto Choice =
      find_if(Choices, [&](const auto &C) { return C.first == Values; });
  if (Choice == Choices.end()) {
    if (Choices.size() == MostChoices)
      return false;
    Choices.push_back({Values, {}});
    Choice = &Choices.back();
  }
  Choice->second.push_back(&U);
  return true;
}

bool FusedArms::areEqual(const Row &Values) {
  // Each may be one more call on the stack.
  constexpr unsigned MostValues = 4096;
  auto *First = dyn_cast<Instruction>(Values[0]);
  if (!First)
    return false;
  if (const auto Known = Equal.find(First); Known != Equal.end())
    return Known->second == Values;
  const auto Blocks = Equal.find(First->getParent());
  if (Blocks == Equal.end() || Equal.size() > MostValues || isStep(*First) ||
      !doSame(Values))
    return false;
  for (const auto &[V, Block] : zip(Values, Blocks->second))
    if (cast<Instruction>(V)->getParent() != Block)
      return false;
  unsigned Differences = 0;
  for (unsigned Number = 0; Number != First->getNumOperands(); ++Number)
    if (const Row Of = getOperands(Values, Number); !isSame(Of)) {
      if (!mayVary(*First, Number, Of))
        return false;
      ++Differences;
    }
  // One choice of the result is better than several of what it needs.
  unsigned Steps = Differences;
  if (Differences > 1 && !First->getType()->isPointerTy() &&
      isEarly(First, Steps))
    return false;
  Equal[First] = Values;
  if (matchOperands(Values))
    return true;
  Equal[First].clear();
  return false;
}

bool FusedArms::matchValues(Use &U, const Row &Values) {
  return isSame(Values) || areEqual(Values) || choose(U, Values);
}

bool FusedArms::matchOperands(const Row &Steps) {
  auto *First = cast<Instruction>(Steps[0]);
  for (Use &U : First->operands()) {
    if (isa<BasicBlock>(U))
      continue;
    Row Values = getOperands(Steps, U.getOperandNo());
    if (const auto *Phi = dyn_cast<PHINode>(First)) {
      const Row &From = Equal.find(Phi->getIncomingBlock(U))->second;
      for (unsigned Arm = 0; Arm != Steps.size(); ++Arm)
        Values[Arm] =
            cast<PHINode>(Steps[Arm])
                ->getIncomingValueForBlock(cast<BasicBlock>(From[Arm]));
    }
    if (!matchValues(U, Values))
      return false;
  }
  return true;
}

bool FusedArms::matchSteps(const Row &Blocks) {
  SmallVector<BasicBlock::iterator, 4> Next;
  for (Value *Block : Blocks)
    Next.push_back(cast<BasicBlock>(Block)->begin());
  for (;;) {
    Row Steps;
    for (BasicBlock::iterator &I : Next) {
      while (!isStep(*I))
        ++I;
      Steps.push_back(&*I);
    }
    const auto *First = cast<Instruction>(Steps[0]);
    if (!isPlain(*First) || !doSame(Steps))
      return false;
    Equal[Steps[0]] = Steps;
    if (!matchOperands(Steps))
      return false;
    if (First->isTerminator())
      return true;
    for (BasicBlock::iterator &I : Next)
      ++I;
  }
}

/// Compares where \p Blocks lead to.
bool FusedArms::matchEnds(const Row &Blocks) {
  auto *First = cast<BasicBlock>(Blocks[0]);
  const Instruction *End = First->getTerminator();
  for (unsigned Way = 0; Way != End->getNumSuccessors(); ++Way) {
    Row To;
    for (Value *Block : Blocks)
      To.push_back(cast<BasicBlock>(Block)->getTerminator()->getSuccessor(Way));
    auto *Next = cast<BasicBlock>(To[0]);
    if (is_contained(Starts, Next) || (Way && Next == End->getSuccessor(0)))
      return false;
    if (isSame(To)) {
      for (PHINode &Phi : Next->phis()) {
        Row Values;
        for (Value *Block : Blocks)
          Values.push_back(
              Phi.getIncomingValueForBlock(cast<BasicBlock>(Block)));
        if (!matchValues(Phi.getOperandUse(Phi.getBasicBlockIndex(First)),
                         Values))
          return false;
      }
      continue;
    }
    const auto &[Known, IsNew] = Equal.insert({Next, To});
    if (Known->second != To)
      return false;
    if (IsNew)
      Open[Next] = pred_size(Next);
    // Loops never come to this, nor blocks that others lead to.
    if (--Open[Next])
      continue;
    if (any_of(To, [&](Value *Block) {
          return pred_size(cast<BasicBlock>(Block)) != pred_size(Next);
        }))
      return false;
    Open.erase(Next);
    Ready.push_back(Next);
  }
  return true;
}

bool FusedArms::match() {
  constexpr unsigned MostBlocks = 16;
  Equal[Starts[0]] = Row(Starts.begin(), Starts.end());
  Ready.push_back(Starts[0]);
  for (unsigned Count = 0; !Ready.empty(); ++Count) {
    const Row Blocks = Equal.find(Ready.pop_back_val())->second;
    for (Value *Block : Blocks)
      Inside.insert(cast<BasicBlock>(Block));
    if (Count == MostBlocks || !matchSteps(Blocks) || !matchEnds(Blocks))
      return false;
  }
  return Open.empty();
}

bool FusedArms::readApart(const KGPU::Uniformity &Lanes) const {
  return all_of(Equal, [&](const auto &Entry) {
    return !isa<LoadInst>(Entry.first) || none_of(Entry.second, [&](Value *V) {
      return Lanes.isUniform(
          cast<LoadInst>(V)->getOperandUse(LoadInst::getPointerOperandIndex()));
    });
  });
}

//===----------------------------------------------------------------------===//
// Change
//===----------------------------------------------------------------------===//

/// Computes \p V in front of \p Before, where an arm begins.
Value *FusedArms::cloneComputation(Value *V, Instruction &Before) {
  auto *I = dyn_cast<Instruction>(V);
  if (!I || !Inside.count(I->getParent()))
    return V;
  Instruction *New = I->clone();
  for (Use &U : New->operands())
    U = cloneComputation(U, Before);
  New->insertBefore(&Before);
  return New;
}

void FusedArms::createChoices(BasicBlock &Whole) {
  // The first arm's instructions may need what changes here.
  SmallVector<PHINode *, 8> Phis;
  for (const auto &Choice : Choices) {
    PHINode *Phi = PHINode::Create(Choice.first[0]->getType(), Starts.size(),
                                   "", Whole.getFirstNonPHI());
    for (const auto &[V, Start] : zip(Choice.first, Starts))
      Phi->addIncoming(cloneComputation(V, *Start->getTerminator()), Start);
    Phis.push_back(Phi);
  }
  for (const auto &[Choice, Phi] : zip(Choices, Phis))
    for (Use *U : Choice.second)
      U->set(Phi);
}

/// Lets \p First promise no more than \p Other does.
static void weaken(Instruction &First, const Instruction &Other) {
  First.andIRFlags(&Other);
  if (auto *Load = dyn_cast<LoadInst>(&First))
    Load->setAlignment(
        std::min(Load->getAlign(), cast<LoadInst>(Other).getAlign()));
  if (auto *Store = dyn_cast<StoreInst>(&First))
    Store->setAlignment(
        std::min(Store->getAlign(), cast<StoreInst>(Other).getAlign()));
  combineMetadataForCSE(&First, &Other, /*DoesKMove=*/true);
  First.applyMergedLocation(First.getDebugLoc(), Other.getDebugLoc());
}

void FusedArms::removeOthers(ArrayRef<BasicBlock *> Rests, BasicBlock &Whole,
                             DomTreeUpdater &DTU, LoopInfo &LI) {
  SmallVector<BasicBlock *, 16> Dead(Rests.begin(), Rests.end());
  for (const auto &[First, Others] : Equal)
    if (isa<BasicBlock>(First) && First != Starts[0])
      for (Value *Other : drop_begin(Others))
        Dead.push_back(cast<BasicBlock>(Other));
  SmallVector<DominatorTree::UpdateType, 8> Updates;
  for (const auto &[Start, Rest] : zip(drop_begin(Starts), Rests)) {
    Start->getTerminator()->setSuccessor(0, &Whole);
    Updates.push_back({DominatorTree::Insert, Start, &Whole});
    Updates.push_back({DominatorTree::Delete, Start, Rest});
  }
  DTU.applyUpdates(Updates);
  for (BasicBlock *Block : Dead)
    LI.removeBlock(Block);
  DeleteDeadBlocks(Dead, &DTU);
}

void FusedArms::join(DomTreeUpdater &DTU, LoopInfo &LI) {
  SmallVector<BasicBlock *, 4> Rests;
  for (BasicBlock *Start : Starts) {
    Rests.push_back(SplitBlock(Start, &Start->front(), &DTU, &LI));
    Inside.insert(Rests.back());
  }
  BasicBlock &Whole = *Rests[0];
  createChoices(Whole);
  SmallVector<BasicBlock *, 16> Blocks = {&Whole};
  for (const auto &[First, Others] : Equal)
    if (auto *I = dyn_cast<Instruction>(First))
      for (Value *Other : Others)
        weaken(*I, *cast<Instruction>(Other));
    else if (First != Starts[0])
      Blocks.push_back(cast<BasicBlock>(First));
  removeOthers(makeArrayRef(Rests).drop_front(), Whole, DTU, LI);
  for (BasicBlock *Block : reverse(Blocks))
    SimplifyInstructionsInBlock(Block);
}

//===----------------------------------------------------------------------===//
// Search
//===----------------------------------------------------------------------===//

namespace {
/// What lies behind tests that follow each other.
struct Fork {
  explicit Fork(Instruction &First);

  SmallVector<Instruction *, 4> Tests;
  /// Where an arm may begin.
  SmallSetVector<BasicBlock *, 8> Starts;
};
} // namespace

Fork::Fork(Instruction &First) : Tests({&First}) {
  constexpr unsigned MostTests = 8, MostStarts = 16;
  for (unsigned Number = 0; Number != Tests.size(); ++Number)
    for (BasicBlock *Next : successors(Tests[Number])) {
      if (!Next->phis().empty() || Starts.size() == MostStarts)
        continue;
      const Instruction &Step = *find_if(*Next, isStep);
      Instruction *End = Next->getTerminator();
      if (End->getNumSuccessors() < 2)
        continue;
      // Others need not wait before they have joined.
      if (isa<LoadInst>(Step))
        Starts.insert(Next);
      else if (&Step == End && Tests.size() != MostTests &&
               !is_contained(Tests, End))
        Tests.push_back(End);
    }
}

/// Joins arms behind \p Parting, the end of a block, and behind tests that
/// follow at once. Returns whether there were any.
static bool joinArms(Instruction &Parting, Optional<KGPU::Uniformity> &Lanes,
                     DomTreeUpdater &DTU, LoopInfo &LI) {
  // Selects do as well for two.
  constexpr int FewestArms = 3;
  const Fork All(Parting);
  for (const auto *First = All.Starts.begin();
       All.Starts.end() - First >= FewestArms; ++First) {
    SmallVector<BasicBlock *, 4> Group = {*First};
    for (BasicBlock *Other : make_range(First + 1, All.Starts.end()))
      // Loops keep their one entry.
      if (LI.getLoopFor(Other) == LI.getLoopFor(*First) &&
          FusedArms({*First, Other}).match())
        Group.push_back(Other);
    FusedArms Arms(Group);
    if (int(Group.size()) < FewestArms || !Arms.match())
      continue;
    if (!Lanes)
      Lanes.emplace(*Parting.getFunction());
    const auto IsUniform = [&](const Instruction *Test) {
      return Lanes->isUniform(Test->getOperandUse(0));
    };
    if (all_of(All.Tests, IsUniform) || !Arms.readApart(*Lanes))
      continue;
    Arms.join(DTU, LI);
    return true;
  }
  return false;
}

bool BranchFusion::runOnFunction(Function &F) {
  if (skipFunction(F) || !KGPUModuleInfo::isModuleCLKernel(*F.getParent()))
    return false;
  // Each asks again what lanes have in common.
  constexpr unsigned MostJoins = 8;
  DomTreeUpdater DTU(getAnalysis<DominatorTreeWrapperPass>().getDomTree(),
                     DomTreeUpdater::UpdateStrategy::Eager);
  auto &LI = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  unsigned Joins = 0;
  Optional<KGPU::Uniformity> Lanes;
  for (BasicBlock &Block : F)
    while (Joins != MostJoins &&
           Block.getTerminator()->getNumSuccessors() > 1 &&
           joinArms(*Block.getTerminator(), Lanes, DTU, LI)) {
      Lanes.reset();
      ++Joins;
    }
  return Joins;
}
