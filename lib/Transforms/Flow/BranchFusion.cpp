//===- BranchFusion.cpp - Merge arms that differ in operands --------------===//
//
// Merges arms of a switch or of nested branches that execute the same code with
// other operands, such as the index of a load (branch fusion). A wave executes
// divergent arms one after the other, and waits in each that branches on a
// loaded value. Afterwards, each arm only computes the operands that differ,
// and PHIs pass these to the common code:
//
//   left:                            left:
//     %i = sub %x, 1                   br label %both
//     %a = load %row + %i            above:
//     ... (branches on %a)             br label %both
//     br label %end                  both:
//   above:                     =>      %k = phi [ 1, %left ], [ %w, %above ]
//     %j = sub %x, %w                  %i = sub %x, %k
//     %b = load %row + %j              %a = load %row + %i
//     ... (branches on %b)             ...
//     br label %end                    br label %end
//
// Only merges three arms or more (the example shows two), in kernels, if the
// first block of each loads a value and ends with a conditional branch. Keeps
// arms if uniform branches separate them, so that no wave executes three, or if
// one of the arms loads from a uniform address. Arms may contain further
// control flow, but no loops.
//
// Without this, a switch whose cases load different adjacent elements takes 1.4
// times as many issue slots.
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
                      "Merge arms that differ in operands", false, false)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_DEPENDENCY(LoopInfoWrapperPass)
INITIALIZE_PASS_END(BranchFusion, "kgpu-branch-fusion",
                    "Merge arms that differ in operands", false, false)

FunctionPass *llvm::createBranchFusionPass() { return new BranchFusion; }

namespace {

/// Corresponding blocks, instructions or operands, one of each arm.
using Row = SmallVector<Value *, 4>;

/// Arms with the same successors, whose entries have no PHIs.
class FusedArms {
public:
  explicit FusedArms(ArrayRef<BasicBlock *> Entries)
      : Entries(Entries.begin(), Entries.end()) {}

  /// Whether the arms differ only in operands. Has to be called first.
  bool match();
  /// Whether no load has a uniform address, which merging would make divergent.
  bool haveDivergentLoads(const KGPU::Uniformity &Lanes) const;
  /// Keeps the code of the first arm, and replaces operands that differ with
  /// PHIs.
  void merge(DomTreeUpdater &DTU, LoopInfo &LI);

private:
  bool matchBodies(const Row &Blocks);
  bool matchSuccessors(const Row &Blocks);
  bool matchOperands(const Row &Insts);
  bool matchValues(Use &U, const Row &Values);
  bool matchInstructions(const Row &Values);
  bool addPhi(Use &U, const Row &Values);
  bool canHoist(const Value *V, unsigned &Budget) const;
  Value *cloneComputation(Value *V, Instruction &InsertPt);
  void createPhis(BasicBlock &Merged);
  void deleteOtherArms(ArrayRef<BasicBlock *> Bodies, BasicBlock &Merged,
                       DomTreeUpdater &DTU, LoopInfo &LI);

  SmallVector<BasicBlock *, 4> Entries;
  /// The rows by their block or instruction of the first arm; empty for
  /// instructions that turned out not to match.
  MapVector<Value *, Row> Rows;
  /// Operands that differ, and their uses in the first arm.
  SmallVector<std::pair<Row, SmallVector<Use *, 2>>, 4> PhiOperands;
  /// All blocks of all arms.
  SmallPtrSet<const BasicBlock *, 16> ArmBlocks;
  /// Blocks of the first arm that have unmatched predecessors, with their
  /// number.
  DenseMap<BasicBlock *, unsigned> Unmatched;
  SmallVector<BasicBlock *, 4> Ready;
};

} // namespace

//===----------------------------------------------------------------------===//
// Comparison
//===----------------------------------------------------------------------===//

static bool isSame(const Row &Values) {
  return all_of(drop_begin(Values), [&](Value *V) { return V == Values[0]; });
}

/// Whether \p I can't be speculated: its position in the arm is fixed.
static bool isFixed(const Instruction &I) {
  return !KGPU::isSpeculatable(I) && !isa<DbgInfoIntrinsic>(I);
}

/// Whether \p Access is to global or local memory. Elsewhere, a PHI as index
/// costs more: private arrays are only promoted to registers with constant
/// indexes, and constants only read from constant registers.
static bool isGlobalOrLocal(const Instruction &Access) {
  const Value &Pointer = *getLoadStorePointerOperand(&Access);
  const unsigned Space = KGPU::getMemorySpace(
      *Access.getModule(), Pointer.getType()->getPointerAddressSpace());
  return Space == GLOBAL_ADDR_SPACE || Space == LOCAL_ADDR_SPACE;
}

/// Whether one copy of \p I can replace those of all arms.
static bool canMerge(const Instruction &I) {
  switch (I.getOpcode()) {
  case Instruction::Br:
    return !I.hasMetadataOtherThanDebugLoc();
  case Instruction::Load:
    return cast<LoadInst>(I).isSimple() && isGlobalOrLocal(I);
  case Instruction::Store:
    return cast<StoreInst>(I).isSimple() && isGlobalOrLocal(I);
  default:
    return isa<PHINode>(I) || I.isBinaryOp();
  }
}

static bool haveSameOperation(const Row &Insts) {
  const auto *First = cast<Instruction>(Insts[0]);
  return all_of(drop_begin(Insts), [&](const Value *V) {
    const auto *Other = dyn_cast<Instruction>(V);
    return Other && Other->isSameOperationAs(
                        First, Instruction::CompareIgnoringAlignment);
  });
}

static Row getOperands(const Row &Insts, unsigned Number) {
  Row Values;
  for (Value *I : Insts)
    Values.push_back(cast<Instruction>(I)->getOperand(Number));
  return Values;
}

/// Whether operand \p Number of \p I can be a PHI of \p Values without making
/// \p I slower.
static bool canReplaceWithPhi(const Instruction &I, unsigned Number,
                              const Row &Values) {
  const bool HasConstant =
      any_of(Values, [](const Value *V) { return isa<Constant>(V); });
  if (HasConstant && (isa<CallBase>(I) || isa<ExtractElementInst>(I) ||
                      isa<InsertElementInst>(I) || I.isIntDivRem()))
    return false;
  return canReplaceOperandWithVariable(&I, Number);
}

bool FusedArms::canHoist(const Value *V, unsigned &Budget) const {
  const auto *I = dyn_cast<Instruction>(V);
  if (!I || !ArmBlocks.count(I->getParent()))
    return true;
  return Budget-- && KGPU::isSpeculatable(*I) &&
         all_of(I->operands(),
                [&](const Value *Of) { return canHoist(Of, Budget); });
}

/// Replaces \p U, an operand in the first arm, with a PHI of \p Values when the
/// arms are merged. Returns false if that isn't possible, or too expensive.
bool FusedArms::addPhi(Use &U, const Row &Values) {
  constexpr unsigned MaxPhis = 8, MaxHoisted = 4;
  if (U->getType()->isPointerTy() || !all_of(Values, [&](const Value *V) {
        unsigned Budget = MaxHoisted;
        return canHoist(V, Budget);
      }))
    return false;
  auto Operand =
      find_if(PhiOperands, [&](const auto &C) { return C.first == Values; });
  if (Operand == PhiOperands.end()) {
    if (PhiOperands.size() == MaxPhis)
      return false;
    PhiOperands.push_back({Values, {}});
    Operand = &PhiOperands.back();
  }
  Operand->second.push_back(&U);
  return true;
}

bool FusedArms::matchInstructions(const Row &Values) {
  // Limits the depth of the recursion.
  constexpr unsigned MaxRows = 4096;
  auto *First = dyn_cast<Instruction>(Values[0]);
  if (!First)
    return false;
  if (const auto Known = Rows.find(First); Known != Rows.end())
    return Known->second == Values;
  const auto Blocks = Rows.find(First->getParent());
  if (Blocks == Rows.end() || Rows.size() > MaxRows || isFixed(*First) ||
      !haveSameOperation(Values))
    return false;
  for (const auto &[V, Block] : zip(Values, Blocks->second))
    if (cast<Instruction>(V)->getParent() != Block)
      return false;
  unsigned Differences = 0;
  for (unsigned Number = 0; Number != First->getNumOperands(); ++Number)
    if (const Row Of = getOperands(Values, Number); !isSame(Of)) {
      if (!canReplaceWithPhi(*First, Number, Of))
        return false;
      ++Differences;
    }
  // A PHI of the result is cheaper than several of its operands.
  unsigned Budget = Differences;
  if (Differences > 1 && !First->getType()->isPointerTy() &&
      canHoist(First, Budget))
    return false;
  Rows[First] = Values;
  if (matchOperands(Values))
    return true;
  Rows[First].clear();
  return false;
}

bool FusedArms::matchValues(Use &U, const Row &Values) {
  return isSame(Values) || matchInstructions(Values) || addPhi(U, Values);
}

bool FusedArms::matchOperands(const Row &Insts) {
  auto *First = cast<Instruction>(Insts[0]);
  for (Use &U : First->operands()) {
    if (isa<BasicBlock>(U))
      continue;
    Row Values = getOperands(Insts, U.getOperandNo());
    if (const auto *Phi = dyn_cast<PHINode>(First)) {
      const Row &From = Rows.find(Phi->getIncomingBlock(U))->second;
      for (unsigned Arm = 0; Arm != Insts.size(); ++Arm)
        Values[Arm] =
            cast<PHINode>(Insts[Arm])
                ->getIncomingValueForBlock(cast<BasicBlock>(From[Arm]));
    }
    if (!matchValues(U, Values))
      return false;
  }
  return true;
}

bool FusedArms::matchBodies(const Row &Blocks) {
  SmallVector<BasicBlock::iterator, 4> Next;
  for (Value *Block : Blocks)
    Next.push_back(cast<BasicBlock>(Block)->begin());
  for (;;) {
    Row Insts;
    for (BasicBlock::iterator &I : Next) {
      while (!isFixed(*I))
        ++I;
      Insts.push_back(&*I);
    }
    const auto *First = cast<Instruction>(Insts[0]);
    if (!canMerge(*First) || !haveSameOperation(Insts))
      return false;
    Rows[Insts[0]] = Insts;
    if (!matchOperands(Insts))
      return false;
    if (First->isTerminator())
      return true;
    for (BasicBlock::iterator &I : Next)
      ++I;
  }
}

/// Matches the successors of \p Blocks.
bool FusedArms::matchSuccessors(const Row &Blocks) {
  auto *First = cast<BasicBlock>(Blocks[0]);
  const Instruction *End = First->getTerminator();
  for (unsigned Index = 0; Index != End->getNumSuccessors(); ++Index) {
    Row To;
    for (Value *Block : Blocks)
      To.push_back(
          cast<BasicBlock>(Block)->getTerminator()->getSuccessor(Index));
    auto *Next = cast<BasicBlock>(To[0]);
    if (is_contained(Entries, Next) || (Index && Next == End->getSuccessor(0)))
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
    const auto &[Known, IsNew] = Rows.insert({Next, To});
    if (Known->second != To)
      return false;
    if (IsNew)
      Unmatched[Next] = pred_size(Next);
    // Blocks of a loop never get here, nor those with predecessors outside of
    // the arms.
    if (--Unmatched[Next])
      continue;
    if (any_of(To, [&](Value *Block) {
          return pred_size(cast<BasicBlock>(Block)) != pred_size(Next);
        }))
      return false;
    Unmatched.erase(Next);
    Ready.push_back(Next);
  }
  return true;
}

bool FusedArms::match() {
  constexpr unsigned MaxBlocks = 16;
  Rows[Entries[0]] = Row(Entries.begin(), Entries.end());
  Ready.push_back(Entries[0]);
  for (unsigned Count = 0; !Ready.empty(); ++Count) {
    const Row Blocks = Rows.find(Ready.pop_back_val())->second;
    for (Value *Block : Blocks)
      ArmBlocks.insert(cast<BasicBlock>(Block));
    if (Count == MaxBlocks || !matchBodies(Blocks) || !matchSuccessors(Blocks))
      return false;
  }
  return Unmatched.empty();
}

bool FusedArms::haveDivergentLoads(const KGPU::Uniformity &Lanes) const {
  return all_of(Rows, [&](const auto &Entry) {
    return !isa<LoadInst>(Entry.first) || none_of(Entry.second, [&](Value *V) {
      return Lanes.isUniform(
          cast<LoadInst>(V)->getOperandUse(LoadInst::getPointerOperandIndex()));
    });
  });
}

//===----------------------------------------------------------------------===//
// Merging
//===----------------------------------------------------------------------===//

/// Clones the computation of \p V, as far as the arms contain it, to
/// \p InsertPt.
Value *FusedArms::cloneComputation(Value *V, Instruction &InsertPt) {
  auto *I = dyn_cast<Instruction>(V);
  if (!I || !ArmBlocks.count(I->getParent()))
    return V;
  Instruction *New = I->clone();
  for (Use &U : New->operands())
    U = cloneComputation(U, InsertPt);
  New->insertBefore(&InsertPt);
  return New;
}

void FusedArms::createPhis(BasicBlock &Merged) {
  // Replaces uses last: cloned computations may contain them.
  SmallVector<PHINode *, 8> Phis;
  for (const auto &Operand : PhiOperands) {
    PHINode *Phi = PHINode::Create(Operand.first[0]->getType(), Entries.size(),
                                   "", Merged.getFirstNonPHI());
    for (const auto &[V, Entry] : zip(Operand.first, Entries))
      Phi->addIncoming(cloneComputation(V, *Entry->getTerminator()), Entry);
    Phis.push_back(Phi);
  }
  for (const auto &[Operand, Phi] : zip(PhiOperands, Phis))
    for (Use *U : Operand.second)
      U->set(Phi);
}

/// Drops the flags, metadata and alignment of \p First that don't hold for
/// \p Other.
static void intersectFlags(Instruction &First, const Instruction &Other) {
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

void FusedArms::deleteOtherArms(ArrayRef<BasicBlock *> Bodies,
                                BasicBlock &Merged, DomTreeUpdater &DTU,
                                LoopInfo &LI) {
  SmallVector<BasicBlock *, 16> Dead(Bodies.begin(), Bodies.end());
  for (const auto &[First, Others] : Rows)
    if (isa<BasicBlock>(First) && First != Entries[0])
      for (Value *Other : drop_begin(Others))
        Dead.push_back(cast<BasicBlock>(Other));
  SmallVector<DominatorTree::UpdateType, 8> Updates;
  for (const auto &[Entry, Body] : zip(drop_begin(Entries), Bodies)) {
    Entry->getTerminator()->setSuccessor(0, &Merged);
    Updates.push_back({DominatorTree::Insert, Entry, &Merged});
    Updates.push_back({DominatorTree::Delete, Entry, Body});
  }
  DTU.applyUpdates(Updates);
  for (BasicBlock *Block : Dead)
    LI.removeBlock(Block);
  DeleteDeadBlocks(Dead, &DTU);
}

void FusedArms::merge(DomTreeUpdater &DTU, LoopInfo &LI) {
  SmallVector<BasicBlock *, 4> Bodies;
  for (BasicBlock *Entry : Entries) {
    Bodies.push_back(SplitBlock(Entry, &Entry->front(), &DTU, &LI));
    ArmBlocks.insert(Bodies.back());
  }
  BasicBlock &Merged = *Bodies[0];
  createPhis(Merged);
  SmallVector<BasicBlock *, 16> Blocks = {&Merged};
  for (const auto &[First, Others] : Rows)
    if (auto *I = dyn_cast<Instruction>(First))
      for (Value *Other : Others)
        intersectFlags(*I, *cast<Instruction>(Other));
    else if (First != Entries[0])
      Blocks.push_back(cast<BasicBlock>(First));
  deleteOtherArms(makeArrayRef(Bodies).drop_front(), Merged, DTU, LI);
  for (BasicBlock *Block : reverse(Blocks))
    SimplifyInstructionsInBlock(Block);
}

//===----------------------------------------------------------------------===//
// Search
//===----------------------------------------------------------------------===//

namespace {
/// A terminator with the branches that follow it after nothing but speculatable
/// instructions.
struct BranchTree {
  explicit BranchTree(Instruction &First);
  /// Returns how many of \p Arms a wave can execute: a uniform branch selects
  /// one of its successors for all lanes.
  unsigned countArmsOfWave(ArrayRef<BasicBlock *> Arms,
                           const KGPU::Uniformity &Lanes) const;

  SmallVector<Instruction *, 4> Branches;
  /// Successors that may be the entry of an arm.
  SmallSetVector<BasicBlock *, 8> Entries;
};
} // namespace

BranchTree::BranchTree(Instruction &First) : Branches({&First}) {
  constexpr unsigned MaxBranches = 8, MaxEntries = 16;
  for (unsigned Number = 0; Number != Branches.size(); ++Number)
    for (BasicBlock *Next : successors(Branches[Number])) {
      if (!Next->phis().empty() || Entries.size() == MaxEntries)
        continue;
      const Instruction &FirstFixed = *find_if(*Next, isFixed);
      Instruction *End = Next->getTerminator();
      if (End->getNumSuccessors() < 2)
        continue;
      // Only arms that branch after a load are worth merging: others wait only
      // after the join.
      if (isa<LoadInst>(FirstFixed))
        Entries.insert(Next);
      else if (&FirstFixed == End && Branches.size() != MaxBranches &&
               !is_contained(Branches, End))
        Branches.push_back(End);
    }
}

unsigned BranchTree::countArmsOfWave(ArrayRef<BasicBlock *> Arms,
                                     const KGPU::Uniformity &Lanes) const {
  // The arms after each branch, as bits. Later branches come first, since
  // earlier ones lead to them.
  SmallVector<unsigned, 8> Executed(Branches.size());
  for (unsigned Number = Branches.size(); Number--;) {
    const Instruction &Branch = *Branches[Number];
    const bool IsUniform = Lanes.isUniform(Branch.getOperandUse(0));
    unsigned &All = Executed[Number];
    for (const BasicBlock *Next : successors(&Branch)) {
      unsigned After = 0;
      if (const auto *Arm = find(Arms, Next); Arm != Arms.end())
        After = 1u << (Arm - Arms.begin());
      else if (const auto *Later = find(Branches, Next->getTerminator());
               Later != Branches.end())
        After = Executed[Later - Branches.begin()];
      if (!IsUniform)
        All |= After;
      else if (countPopulation(After) > countPopulation(All))
        All = After;
    }
  }
  return countPopulation(Executed.front());
}

/// Merges arms of \p Terminator and of branches that follow it. Returns whether
/// there were any.
static bool mergeArms(Instruction &Terminator,
                      Optional<KGPU::Uniformity> &Lanes, DomTreeUpdater &DTU,
                      LoopInfo &LI) {
  // If-conversion handles two.
  constexpr unsigned MinArms = 3;
  const BranchTree Tree(Terminator);
  for (const auto *First = Tree.Entries.begin();
       Tree.Entries.end() - First >= int(MinArms); ++First) {
    SmallVector<BasicBlock *, 4> Group = {*First};
    for (BasicBlock *Other : make_range(First + 1, Tree.Entries.end()))
      // Loops must keep a single entry.
      if (LI.getLoopFor(Other) == LI.getLoopFor(*First) &&
          FusedArms({*First, Other}).match())
        Group.push_back(Other);
    FusedArms Arms(Group);
    if (Group.size() < MinArms || !Arms.match())
      continue;
    if (!Lanes)
      Lanes.emplace(*Terminator.getFunction());
    if (Tree.countArmsOfWave(Group, *Lanes) < MinArms ||
        !Arms.haveDivergentLoads(*Lanes))
      continue;
    Arms.merge(DTU, LI);
    return true;
  }
  return false;
}

bool BranchFusion::runOnFunction(Function &F) {
  if (skipFunction(F) || !KGPUModuleInfo::isModuleCLKernel(*F.getParent()))
    return false;
  // Uniformity is recomputed after each merge.
  constexpr unsigned MaxMerges = 8;
  DomTreeUpdater DTU(getAnalysis<DominatorTreeWrapperPass>().getDomTree(),
                     DomTreeUpdater::UpdateStrategy::Eager);
  auto &LI = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  unsigned Merges = 0;
  Optional<KGPU::Uniformity> Lanes;
  for (BasicBlock &Block : F)
    while (Merges != MaxMerges &&
           Block.getTerminator()->getNumSuccessors() > 1 &&
           mergeArms(*Block.getTerminator(), Lanes, DTU, LI)) {
      Lanes.reset();
      ++Merges;
    }
  return Merges;
}
