//===- BlockAliasChecks.cpp - Load before stores after a run-time check ---===//
//
// Without restrict, loads can't move across the stores before them, so that
// neither are merged. Compares the addresses of both before the first store. If
// they are distinct, a copy of the block loads first:
//
//   y[i] = a * x[i];                   if (&y[i] - &x[i] is more than 4 bytes)
//   y[i + 1] = a * x[i + 1];       =>    float2 v = x[i], x[i + 1];
//                                        y[i], y[i + 1] = a * v;
//                                      else
//                                        ...
//
// The distance usually depends on arguments only, so that all lanes take the
// same branch.
//
// Also checks kernels with several results that load their operands again after
// the first store: computations that both results share are then done once.
//
// Without this, kernels that compute a few adjacent elements run twice as long.
//
//===----------------------------------------------------------------------===//

#include "Analysis/AddressDistance.h"
#include "Chip/ModuleInfo.h"
#include "IR/AddressSpaces.h"
#include "Passes.h"
#include "Transforms/Vectorize/Vectorizers.h"
#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/Analysis/BasicAliasAnalysis.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Cloning.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {
class BlockAliasChecks : public FunctionPass {
public:
  static char ID;
  BlockAliasChecks() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<AAResultsWrapperPass>();
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addPreserved<AAResultsWrapperPass>();
    AU.addPreserved<BasicAAWrapperPass>();
    AU.addPreserved<DominatorTreeWrapperPass>();
  }
};

/// Accesses at constant distances from the first one.
struct Extent {
  Instruction *First;
  int64_t Begin, End; ///< In bytes, relative to the first access.
};

/// Consecutive instructions of a block, from the first store on, with the loads
/// that could move before them.
class Stretch {
public:
  /// \p NumQueries limits the comparisons of accesses, also in later stretches.
  Stretch(Instruction &First, AAResults &Aliases, unsigned &NumQueries)
      : First(First), Aliases(Aliases), NumQueries(NumQueries) {}

  /// Adds the instruction after the last one. Returns false if the stretch has
  /// to end before.
  bool add(Instruction &I);
  bool isProfitable() const;
  void rewrite(DominatorTree &Tree);

private:
  bool canMove(Instruction &Load);
  unsigned findExtent(SmallVectorImpl<Extent> &Extents, Instruction &I);
  Value *createOverlap(const Extent &Load, const Extent &Store,
                       IRBuilder<> &B) const;

  Instruction &First;
  AAResults &Aliases;
  unsigned &NumQueries;
  Instruction *Last = nullptr; ///< The last of Stores and Loads.
  unsigned Size = 0;
  unsigned NumBlocked = 0;  ///< Loads that need checks.
  unsigned NumRepeated = 0; ///< Those that return known values.
  SmallVector<Instruction *, 8> Stores, Loads;
  /// The stores whose addresses can be computed before the first one.
  SmallPtrSet<const Instruction *, 8> Available;
  SmallVector<Extent, 4> LoadExtents, StoreExtents;
  /// Indexes of extents that have to be distinct.
  SmallSetVector<std::pair<unsigned, unsigned>, 4> Checks;
};
} // namespace

char BlockAliasChecks::ID;
INITIALIZE_PASS(BlockAliasChecks, "kgpu-block-alias-checks",
                "Load before stores after alias checks", false, false)

FunctionPass *llvm::createBlockAliasChecksPass() {
  return new BlockAliasChecks;
}

static unsigned getSpace(const Instruction &Access) {
  return getLoadStorePointerOperand(&Access)
      ->getType()
      ->getPointerAddressSpace();
}

static int64_t getSize(Instruction &Access) {
  return Access.getModule()->getDataLayout().getTypeStoreSize(
      getLoadStoreType(&Access));
}

/// Whether \p V can be computed before \p InsertPt.
static bool isAvailable(const Value &V, const Instruction &InsertPt,
                        unsigned Depth = 0) {
  constexpr unsigned MaxDepth = 6;
  const auto *I = dyn_cast<Instruction>(&V);
  if (!I || I->getParent() != InsertPt.getParent() || I->comesBefore(&InsertPt))
    return true;
  return Depth < MaxDepth && !isa<PHINode>(I) && !I->mayReadOrWriteMemory() &&
         isSafeToSpeculativelyExecute(I) &&
         all_of(I->operands(), [&](const Value *Operand) {
           return isAvailable(*Operand, InsertPt, Depth + 1);
         });
}

/// Returns a load before \p Store that returns the same as \p Load unless that
/// or later stores change it; null if there is none.
static Instruction *findSame(const Instruction &Load, Instruction &Store) {
  unsigned Left = 200;
  for (Instruction *I = Store.getPrevNode();
       I && Left-- && !I->mayWriteToMemory(); I = I->getPrevNode())
    if (I->isIdenticalTo(&Load))
      return I;
  return nullptr;
}

/// Returns the index of the extent that contains \p I, which is added.
unsigned Stretch::findExtent(SmallVectorImpl<Extent> &Extents, Instruction &I) {
  constexpr unsigned MaxDistance = 1024;
  const DataLayout &Layout = I.getModule()->getDataLayout();
  for (Extent &E : Extents) {
    const Optional<APInt> Distance =
        getAddressDistance(*getLoadStorePointerOperand(E.First),
                           *getLoadStorePointerOperand(&I), Layout);
    if (!Distance || Distance->abs().ugt(MaxDistance))
      continue;
    E.Begin = std::min(E.Begin, Distance->getSExtValue());
    E.End = std::max(E.End, Distance->getSExtValue() + getSize(I));
    return &E - Extents.begin();
  }
  Extents.push_back({&I, 0, getSize(I)});
  return Extents.size() - 1;
}

/// Whether \p Load can move before the stores. Records the checks that it
/// needs.
bool Stretch::canMove(Instruction &Load) {
  const Value *Pointer = getLoadStorePointerOperand(&Load);
  if (NumQueries < Stores.size() || !isAvailable(*Pointer, First))
    return false;
  NumQueries -= Stores.size();
  SmallVector<Instruction *, 8> Conflicts;
  for (Instruction *Store : Stores) {
    const AliasResult Alias =
        Aliases.alias(MemoryLocation::get(&Load), MemoryLocation::get(Store));
    if (Alias == AliasResult::NoAlias)
      continue;
    const Value *Stored = getLoadStorePointerOperand(Store);
    if (Alias != AliasResult::MayAlias || getSpace(Load) != getSpace(*Store) ||
        getUnderlyingObject(Pointer) == getUnderlyingObject(Stored) ||
        !Available.count(Store))
      return false;
    Conflicts.push_back(Store);
  }
  if (Conflicts.empty())
    return true;
  ++NumBlocked;
  NumRepeated += findSame(Load, First) != nullptr;
  const unsigned Index = findExtent(LoadExtents, Load);
  for (Instruction *Store : Conflicts)
    Checks.insert({Index, findExtent(StoreExtents, *Store)});
  return true;
}

bool Stretch::add(Instruction &I) {
  constexpr unsigned MaxSize = 300;
  const auto *Call = dyn_cast<CallBase>(&I);
  if (I.isTerminator() || ++Size > MaxSize ||
      (Call && (Call->isConvergent() || Call->cannotDuplicate())))
    return false;
  if (!I.mayReadOrWriteMemory())
    return true;
  const auto *Load = dyn_cast<LoadInst>(&I);
  const auto *Store = dyn_cast<StoreInst>(&I);
  if (!(Load ? Load->isSimple() : Store && Store->isSimple()) ||
      getSpace(I) != GLOBAL_ADDR_SPACE)
    return false;
  if (!Store && !canMove(I))
    return true;
  if (Store && isAvailable(*Store->getPointerOperand(), First))
    Available.insert(Store);
  (Store ? Stores : Loads).push_back(&I);
  Last = &I;
  return true;
}

/// A check takes about as long as three accesses, so that it has to save these:
/// only accesses of the same extent are merged. What is computed from repeated
/// loads is usually repeated, too.
bool Stretch::isProfitable() const {
  constexpr unsigned MaxChecks = 3, MinSaved = 3;
  const unsigned NumAccesses = NumBlocked + Stores.size(),
                 NumMerged = LoadExtents.size() + StoreExtents.size();
  return !Checks.empty() && Checks.size() <= MaxChecks &&
         ((NumRepeated > 1 && NumRepeated == NumBlocked) ||
          (NumBlocked >= 2 * Checks.size() &&
           NumAccesses >= NumMerged + MinSaved * Checks.size()));
}

//===----------------------------------------------------------------------===//
// Rewriting
//===----------------------------------------------------------------------===//

/// Moves the computation of \p V before \p InsertPt.
static void moveBefore(Value &V, Instruction &InsertPt) {
  auto *I = dyn_cast<Instruction>(&V);
  if (!I || I->getParent() != InsertPt.getParent() || I->comesBefore(&InsertPt))
    return;
  for (Value *Operand : I->operands())
    moveBefore(*Operand, InsertPt);
  I->moveBefore(&InsertPt);
}

/// Emits a comparison that is true if the extents overlap.
Value *Stretch::createOverlap(const Extent &Load, const Extent &Store,
                              IRBuilder<> &B) const {
  const DataLayout &Layout = First.getModule()->getDataLayout();
  Value *From = getLoadStorePointerOperand(Load.First),
        *To = getLoadStorePointerOperand(Store.First);
  const auto Bases = getBaseDistance(*From, *To, Layout);
  Type *T = Layout.getIntPtrType(From->getType());
  Value *Distance =
      Bases ? B.CreateAdd(
                  B.CreateSub(
                      B.CreatePtrToInt(const_cast<Value *>(Bases->To), T),
                      B.CreatePtrToInt(const_cast<Value *>(Bases->From), T)),
                  ConstantInt::get(
                      T, Bases->Constant.sextOrTrunc(T->getIntegerBitWidth())))
            : B.CreateSub(B.CreatePtrToInt(To, T), B.CreatePtrToInt(From, T));
  // From the first address at which the store would reach the loads.
  const int64_t StoreSize = Store.End - Store.Begin;
  return B.CreateICmpULT(
      B.CreateAdd(Distance, ConstantInt::getSigned(T, Store.Begin - Load.Begin +
                                                          StoreSize - 1)),
      ConstantInt::get(T, Load.End - Load.Begin + StoreSize - 1), "overlap");
}

void Stretch::rewrite(DominatorTree &Tree) {
  // All loads are executed in any case, with the same addresses. The branch
  // can wait for its condition while they are pending.
  SmallVector<Instruction *, 8> Early;
  for (Instruction *Load : Loads) {
    if (Instruction *Same = findSame(*Load, First)) {
      Early.push_back(Same);
      continue;
    }
    moveBefore(*getLoadStorePointerOperand(Load), First);
    Early.push_back(Load->clone());
    Early.back()->insertBefore(&First);
  }
  IRBuilder<> B(&First);
  Value *Overlap = nullptr;
  for (const auto &[Load, Store] : Checks) {
    moveBefore(*getLoadStorePointerOperand(StoreExtents[Store].First), First);
    Value *Next = createOverlap(LoadExtents[Load], StoreExtents[Store], B);
    Overlap = Overlap ? B.CreateOr(Overlap, Next) : Next;
  }
  BasicBlock *Before = First.getParent(),
             *Old = SplitBlock(Before, &First, &Tree),
             *After = SplitBlock(Old, Last->getNextNode(), &Tree);
  ValueToValueMapTy Copies;
  BasicBlock *New =
      CloneBasicBlock(Old, Copies, ".distinct", Before->getParent());
  New->moveAfter(Before);
  for (const auto &[Load, Value] : zip(Loads, Early)) {
    cast<Instruction>(Copies[Load])->eraseFromParent();
    Copies[Load] = Value;
  }
  remapInstructionsInBlocks(SmallVector<BasicBlock *, 1>{New}, Copies);
  for (Instruction &I : *Old) {
    SmallVector<Use *, 8> Outside;
    for (Use &U : I.uses())
      if (cast<Instruction>(U.getUser())->getParent() != Old)
        Outside.push_back(&U);
    if (Outside.empty())
      continue;
    PHINode *Either = PHINode::Create(I.getType(), 2, "", &After->front());
    for (Use *U : Outside)
      U->set(Either);
    Either->addIncoming(&I, Old);
    Either->addIncoming(Copies[&I], New);
  }
  Instruction *Jump = Before->getTerminator();
  BranchInst::Create(Old, New, Overlap, Jump);
  Jump->eraseFromParent();
  Tree.addNewBlock(New, Before);
  Tree.changeImmediateDominator(After, Before);
}

/// Rewrites the first stretch of \p Block that is worth it. Returns the
/// remaining block, or null.
static BasicBlock *rewriteStretch(BasicBlock &Block, AAResults &Aliases,
                                  DominatorTree &Tree, unsigned &NumQueries) {
  for (auto I = Block.begin(); I != Block.end();) {
    if (!isa<StoreInst>(*I)) {
      ++I;
      continue;
    }
    Stretch S(*I, Aliases, NumQueries);
    while (S.add(*I))
      ++I;
    if (S.isProfitable()) {
      S.rewrite(Tree);
      return I->getParent();
    }
    ++I;
  }
  return nullptr;
}

bool BlockAliasChecks::runOnFunction(Function &F) {
  if (skipFunction(F) || !KGPUModuleInfo::isModuleCLKernel(*F.getParent()))
    return false;
  auto &Aliases = getAnalysis<AAResultsWrapperPass>().getAAResults();
  auto &Tree = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  SmallVector<BasicBlock *, 16> Blocks;
  for (BasicBlock &Block : F)
    Blocks.push_back(&Block);
  unsigned NumQueries = 2000;
  bool Changed = false;
  for (BasicBlock *Block : Blocks)
    while ((Block = rewriteStretch(*Block, Aliases, Tree, NumQueries)))
      Changed = true;
  return Changed;
}
