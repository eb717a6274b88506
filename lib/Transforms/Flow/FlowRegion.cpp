//===- FlowRegion.cpp - If-conversion of nested branches ------------------===//

#include "Transforms/Flow/FlowRegion.h"
#include "IR/Rewrite/Words.h"
#include "Transforms/Flow/CaseTest.h"
#include "Transforms/Flow/FlowDiamond.h"
#include "Transforms/Flow/SpeculativeLoads.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/Analysis/DomTreeUpdater.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;
using KGPU::FlowRegion;

//===----------------------------------------------------------------------===//
// Matching
//===----------------------------------------------------------------------===//

static bool canSpeculate(const Instruction &I) {
  if (isa<PHINode, DbgInfoIntrinsic>(I) || I.isTerminator())
    return true;
  const auto *Load = dyn_cast<LoadInst>(&I);
  return Load ? KGPU::canSubstituteAddress(*Load) : KGPU::isSpeculatable(I);
}

/// Whether \p Block can only be the join.
bool FlowRegion::isEnd(const BasicBlock &Block) const {
  return !L.contains(&Block) || &Block == L.getHeader() ||
         !isa<BranchInst, SwitchInst>(Block.getTerminator()) ||
         Block.getTerminator()->hasMetadataOtherThanDebugLoc() ||
         !all_of(Block, canSpeculate);
}

/// Whether \p Block is only reached from blocks of the region.
bool FlowRegion::isDominated(BasicBlock &Block) const {
  return all_of(predecessors(&Block), [&](BasicBlock *Pred) {
    return Pred == &Start || Blocks.contains(Pred);
  });
}

FlowRegion::FlowRegion(Instruction &Terminator, const Loop &L,
                       DominatorTree &DT)
    : Terminator(Terminator), Start(*Terminator.getParent()), L(L), DT(DT) {
  constexpr unsigned MaxBlocks = 16;
  SmallSetVector<BasicBlock *, 8> Next;
  Next.insert(succ_begin(&Start), succ_end(&Start));
  const BasicBlock *End = nullptr;
  while (Next.size() > 1) {
    const auto Block = find_if(Next, [&](BasicBlock *Succ) {
      return Succ != End && isDominated(*Succ);
    });
    if (Block == Next.end() || Blocks.size() == MaxBlocks)
      return;
    if (isEnd(**Block)) {
      // The paths can't join in two blocks.
      if (End)
        return;
      End = *Block;
      continue;
    }
    BasicBlock *Added = *Block;
    Blocks.insert(Added);
    Next.remove(Added);
    Next.insert(succ_begin(Added), succ_end(Added));
  }
  if (!Blocks.empty() && L.contains(Next[0]) && Next[0] != L.getHeader())
    Join = Next[0];
}

static unsigned countValues(const PHINode &Phi) {
  return SmallPtrSet<const Value *, 4>(Phi.incoming_values().begin(),
                                       Phi.incoming_values().end())
      .size();
}

bool KGPU::hasSharedValues(const BasicBlock *Join) {
  return any_of(Join->phis(), [](const PHINode &Phi) {
    return countValues(Phi) < Phi.getNumIncomingValues();
  });
}

unsigned FlowRegion::getSpeculationCost() const {
  constexpr unsigned LoadCost = 3;
  const DataLayout &DL = Start.getModule()->getDataLayout();
  unsigned Cost = 0;
  const auto AddPhis = [&](const BasicBlock &Block) {
    for (const PHINode &Phi : Block.phis())
      Cost += KGPU::countWords(DL, Phi.getType()) * (countValues(Phi) - 1);
  };
  for (const BasicBlock *Block : Blocks) {
    AddPhis(*Block);
    Cost += Block->getTerminator()->getNumSuccessors() - 1;
    for (const Instruction &I : Block->instructionsWithoutDebug())
      if (!isa<PHINode>(I) && !I.isTerminator())
        Cost += isa<LoadInst>(I) ? LoadCost : KGPU::getSpeculationCost(I, DL);
  }
  AddPhis(*Join);
  return Cost;
}

//===----------------------------------------------------------------------===//
// Loads
//===----------------------------------------------------------------------===//

bool FlowRegion::hasLoads() const {
  return any_of(Blocks, [](const BasicBlock *Block) {
    return any_of(*Block,
                  [](const Instruction &I) { return isa<LoadInst>(I); });
  });
}

/// Whether \p V doesn't depend on the previous iteration of \p L, apart from
/// its induction variables.
static bool isIndependent(const Value &V, const Loop &L,
                          SmallPtrSetImpl<const Value *> &Seen) {
  constexpr unsigned MaxValues = 64;
  const auto *I = dyn_cast<Instruction>(&V);
  if (!I || !L.contains(I) || !Seen.insert(I).second)
    return true;
  if (Seen.size() > MaxValues)
    return false;
  if (I->getParent() != L.getHeader() || !isa<PHINode>(I))
    return all_of(I->operands(),
                  [&](const Value *Of) { return isIndependent(*Of, L, Seen); });
  const BasicBlock *Latch = L.getLoopLatch();
  return Latch && match(cast<PHINode>(I)->getIncomingValueForBlock(Latch),
                        m_Add(m_Specific(I), m_Constant()));
}

bool FlowRegion::hasIndependentConditions() const {
  SmallPtrSet<const Value *, 16> Seen;
  const auto IsIndependent = [&](const Instruction &End) {
    return End.getNumSuccessors() < 2 ||
           isIndependent(*End.getOperand(0), L, Seen);
  };
  return IsIndependent(Terminator) &&
         all_of(Blocks, [&](const BasicBlock *Block) {
           return IsIndependent(*Block->getTerminator());
         });
}

/// Whether lanes that skip \p Load have accessed its address, since they only
/// skip it if two variables are equal.
bool FlowRegion::isSafeWhereSkipped(const LoadInst &Load) const {
  ICmpInst::Predicate Pred;
  Value *X, *Y;
  const auto *Branch = dyn_cast<BranchInst>(&Terminator);
  if (!Branch ||
      !match(Branch->getCondition(), m_ICmp(Pred, m_Value(X), m_Value(Y))) ||
      !ICmpInst::isEquality(Pred))
    return false;
  BasicBlock *Arm = Branch->getSuccessor(Pred == ICmpInst::ICMP_EQ);
  return Arm != Join && Arm->getSinglePredecessor() &&
         (Load.getParent() == Arm ||
          isAlwaysReached(*Load.getParent(), *Arm)) &&
         KGPU::isAccessedIfEqual(Load, *X, *Y, Terminator, DT);
}

/// Whether the address of \p Load or \p Other can be selected. 64-bit addresses
/// in different buffers would take two more registers for each pending load.
static bool isCheapToSelect(const LoadInst &Load, const Value &Other) {
  const Value *Pointer = Load.getPointerOperand();
  return Load.getModule()->getDataLayout().getTypeSizeInBits(
             Pointer->getType()) <= 32 ||
         getUnderlyingObject(Pointer) == getUnderlyingObject(&Other);
}

bool FlowRegion::findSafeAddresses() {
  for (BasicBlock *Block : Blocks)
    for (Instruction &I : *Block) {
      auto *Load = dyn_cast<LoadInst>(&I);
      if (!Load || isSafeWhereSkipped(*Load))
        continue;
      Value *Other =
          KGPU::findAccessedAddress(*Load, Terminator, *Join, DT, &L);
      if (!Other || !isCheapToSelect(*Load, *Other))
        return false;
      Loads.push_back({Load, Other});
    }
  return true;
}

//===----------------------------------------------------------------------===//
// Conditions
//===----------------------------------------------------------------------===//

/// Joins conditions, of which null is always true.
static Value *createAnd(IRBuilder<> &B, Value *X, Value *Y) {
  return X && Y ? B.CreateLogicalAnd(X, Y) : X ? X : Y;
}

/// The condition for \p From to continue with \p To.
Value *FlowRegion::getEdgeCondition(BasicBlock &From, BasicBlock &To) {
  const auto [Known, IsNew] = EdgeConditions.insert({{&From, &To}, nullptr});
  if (!IsNew || all_of(successors(&From),
                       [&](const BasicBlock *Succ) { return Succ == &To; }))
    return Known->second;
  IRBuilder<> B(&Terminator);
  Value *&Condition = Known->second;
  Instruction &End = *From.getTerminator();
  if (const auto *Branch = dyn_cast<BranchInst>(&End)) {
    Condition = Branch->getSuccessor(0) == &To
                    ? Branch->getCondition()
                    : B.CreateNot(Branch->getCondition());
    return Condition;
  }
  auto &Switch = cast<SwitchInst>(End);
  const bool IsDefault = Switch.getDefaultDest() == &To;
  SmallVector<APInt, 8> Cases;
  for (const auto &Case : Switch.cases())
    if ((Case.getCaseSuccessor() == &To) != IsDefault)
      Cases.push_back(Case.getCaseValue()->getValue());
  Condition = KGPU::createCaseTest(B, Switch.getCondition(), Cases);
  if (IsDefault)
    Condition = B.CreateNot(Condition);
  return Condition;
}

/// The closest dominator of \p Block in the region, or its start.
BasicBlock &FlowRegion::getDominator(BasicBlock &Block) const {
  BasicBlock *Dominator = DT.getNode(&Block)->getIDom()->getBlock();
  return Blocks.contains(Dominator) ? *Dominator : Start;
}

/// Whether all paths from \p From to the join lead through \p Block.
bool FlowRegion::isAlwaysReached(const BasicBlock &Block,
                                 BasicBlock &From) const {
  SmallSetVector<BasicBlock *, 16> Worklist;
  Worklist.insert(&From);
  for (unsigned N = 0; N != Worklist.size(); ++N)
    for (BasicBlock *Succ : successors(Worklist[N])) {
      if (Succ == Join)
        return false;
      if (Succ != &Block)
        Worklist.insert(Succ);
    }
  return true;
}

/// The condition for lanes that execute \p Dominator to go from \p From to
/// \p To.
Value *FlowRegion::getPathCondition(BasicBlock &From, BasicBlock &To,
                                    BasicBlock &Dominator) {
  Value *Reached = getCondition(From, Dominator);
  IRBuilder<> B(&Terminator);
  return createAnd(B, Reached, getEdgeCondition(From, To));
}

/// The condition for lanes that execute the dominator of \p Block to execute
/// that, too.
Value *FlowRegion::getOwnCondition(BasicBlock &Block) {
  if (const auto Known = OwnConditions.find(&Block);
      Known != OwnConditions.end())
    return Known->second;
  BasicBlock &Dominator = getDominator(Block);
  Value *Any = nullptr;
  if (!isAlwaysReached(Block, Dominator)) {
    const SmallSetVector<BasicBlock *, 4> Preds(pred_begin(&Block),
                                                pred_end(&Block));
    for (BasicBlock *Pred : Preds) {
      Value *Path = getPathCondition(*Pred, Block, Dominator);
      IRBuilder<> B(&Terminator);
      Any = Any ? B.CreateOr(Any, Path) : Path;
    }
  }
  OwnConditions[&Block] = Any;
  return Any;
}

/// The condition for lanes that execute \p Dominator to execute \p Block.
Value *FlowRegion::getCondition(BasicBlock &Block, BasicBlock &Dominator) {
  Value *All = nullptr;
  for (BasicBlock *At = &Block; At != &Dominator; At = &getDominator(*At)) {
    Value *Own = getOwnCondition(*At);
    IRBuilder<> B(&Terminator);
    All = createAnd(B, Own, All);
  }
  return All;
}

//===----------------------------------------------------------------------===//
// Conversion
//===----------------------------------------------------------------------===//

Value *FlowRegion::createSelects(PHINode &Phi) {
  BasicBlock &Block = *Phi.getParent(), &Dominator = getDominator(Block);
  // The edges that each value comes from.
  MapVector<Value *, SmallSetVector<BasicBlock *, 4>> Values;
  for (unsigned N = 0; N != Phi.getNumIncomingValues(); ++N) {
    BasicBlock *Pred = Phi.getIncomingBlock(N);
    if (Pred == &Start || Blocks.contains(Pred))
      Values[Phi.getIncomingValue(N)].insert(Pred);
  }
  // The value with the most edges needs no condition. The dominator's has the
  // simplest one, unless that is a switch.
  const bool IsSwitch = isa<SwitchInst>(Dominator.getTerminator());
  const auto IsWorse = [&](const auto &X, const auto &Y) {
    return std::make_pair(X.second.size(),
                          X.second.contains(&Dominator) == IsSwitch) <
           std::make_pair(Y.second.size(),
                          Y.second.contains(&Dominator) == IsSwitch);
  };
  const auto Default = std::max_element(Values.begin(), Values.end(), IsWorse);
  Value *Result = Default->first;
  for (const auto &Entry : Values) {
    if (Entry.first == Default->first)
      continue;
    Value *Condition = nullptr;
    for (BasicBlock *Pred : Entry.second) {
      Value *Path = getPathCondition(*Pred, Block, Dominator);
      IRBuilder<> B(&Terminator);
      Condition = Condition ? B.CreateOr(Condition, Path) : Path;
    }
    Result =
        IRBuilder<>(&Terminator).CreateSelect(Condition, Entry.first, Result);
  }
  return Result;
}

void FlowRegion::convertToSelects(DomTreeUpdater &DTU, LoopInfo &LI) {
  for (BasicBlock *Block : Blocks) {
    for (PHINode &Phi : make_early_inc_range(Block->phis())) {
      Phi.replaceAllUsesWith(createSelects(Phi));
      Phi.eraseFromParent();
    }
    for (const auto &[Load, Other] : Loads)
      if (Load->getParent() == Block)
        if (Value *Condition = getCondition(*Block, Start))
          KGPU::substituteAddress(*Load, *Condition, /*NeededIf=*/true, *Other);
    hoistAllInstructionsInto(&Start, &Terminator, Block);
  }
  for (PHINode &Phi : Join->phis()) {
    Value *Result = createSelects(Phi);
    while (is_contained(Phi.blocks(), &Start))
      Phi.removeIncomingValue(&Start, /*DeletePHIIfEmpty=*/false);
    Phi.addIncoming(Result, &Start);
  }
  SmallVector<DominatorTree::UpdateType, 8> Updates;
  if (!is_contained(successors(&Start), Join))
    Updates.push_back({DominatorTree::Insert, &Start, Join});
  const SmallSetVector<BasicBlock *, 8> Succs(succ_begin(&Start),
                                              succ_end(&Start));
  for (BasicBlock *Succ : Succs)
    if (Succ != Join)
      Updates.push_back({DominatorTree::Delete, &Start, Succ});
  IRBuilder<>(&Terminator).CreateBr(Join);
  Terminator.eraseFromParent();
  DTU.applyUpdates(Updates);
  for (BasicBlock *Block : Blocks)
    LI.removeBlock(Block);
  DeleteDeadBlocks(Blocks.getArrayRef(), &DTU);
  MergeBlockIntoPredecessor(Join, &DTU, &LI);
}
