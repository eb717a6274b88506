//===- LoopGateRemoval.cpp - Remove loop gates ----------------------------===//

#include "Transforms/Flow/LoopGateRemoval.h"
#include "IR/Metadata/Marks.h"
#include "IR/Rewrite/LoopGates.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/SSAUpdater.h"

using namespace llvm;

/// The constant that \p V is if control comes from \p Pred to \p Gate. Returns
/// null if it isn't constant.
static Constant *getValueOnEdge(const BasicBlock &Pred, const BasicBlock &Gate,
                                Value *V, unsigned Depth = 0) {
  constexpr unsigned MaxDepth = 4;
  auto *I = dyn_cast<Instruction>(V);
  if (!I)
    return dyn_cast<Constant>(V);
  if (I->getParent() != &Gate || Depth == MaxDepth)
    return nullptr;
  if (auto *Phi = dyn_cast<PHINode>(I))
    return dyn_cast<Constant>(Phi->getIncomingValueForBlock(&Pred));
  SmallVector<Constant *, 3> Operands;
  for (Value *Operand : I->operands()) {
    Constant *C = getValueOnEdge(Pred, Gate, Operand, Depth + 1);
    if (!C)
      return nullptr;
    Operands.push_back(C);
  }
  const DataLayout &Layout = Gate.getModule()->getDataLayout();
  if (const auto *Compare = dyn_cast<CmpInst>(I))
    return ConstantFoldCompareInstOperands(Compare->getPredicate(), Operands[0],
                                           Operands[1], Layout);
  return ConstantFoldInstOperands(I, Operands, Layout);
}

/// The successor of \p Branch if its condition is \p Value, or null if that
/// isn't an integer.
static BasicBlock *getTarget(const Instruction &Branch, Constant *Value) {
  auto *Number = dyn_cast_or_null<ConstantInt>(Value);
  if (!Number)
    return nullptr;
  if (const auto *Switch = dyn_cast<SwitchInst>(&Branch))
    return const_cast<SwitchInst *>(Switch)
        ->findCaseValue(Number)
        ->getCaseSuccessor();
  return Branch.getSuccessor(Number->isZero());
}

/// Whether exiting lanes may execute a copy of \p Gate: it has to be short,
/// without memory accesses or convergent calls.
static bool canDuplicate(const BasicBlock &Gate) {
  constexpr unsigned MaxCopied = 8;
  unsigned Size = 0;
  for (const Instruction &I : Gate) {
    if (isa<PHINode>(I) || I.isTerminator())
      continue;
    const auto *Call = dyn_cast<CallBase>(&I);
    if (I.mayReadOrWriteMemory() || (Call && Call->isConvergent()) ||
        ++Size > MaxCopied)
      return false;
  }
  return true;
}

/// Inserts PHIs for users of values of \p Gate that can be reached from \p
/// Copy, too. \p Map maps the values to those of the copy.
static void rewriteUses(BasicBlock &Gate, BasicBlock &Copy,
                        const ValueToValueMapTy &Map) {
  for (Instruction &I : Gate) {
    SmallVector<Use *, 8> Uses;
    for (Use &U : I.uses()) {
      auto *User = cast<Instruction>(U.getUser());
      const auto *Phi = dyn_cast<PHINode>(User);
      if ((Phi ? Phi->getIncomingBlock(U) : User->getParent()) != &Gate)
        Uses.push_back(&U);
    }
    if (Uses.empty())
      continue;
    SSAUpdater Updater;
    Updater.Initialize(I.getType(), I.getName());
    Updater.AddAvailableValue(&Gate, &I);
    Updater.AddAvailableValue(&Copy, Map.lookup(&I));
    for (Use *U : Uses)
      Updater.RewriteUse(*U);
  }
}

/// Replaces PHIs of \p Block that have a single value, and deletes dead
/// instructions.
static void simplify(BasicBlock &Block) {
  SmallVector<WeakVH, 8> Phis;
  for (PHINode &Phi : Block.phis())
    Phis.push_back(&Phi);
  for (const WeakVH &Phi : Phis)
    if (Value *Only = Phi ? cast<PHINode>(Phi)->hasConstantValue() : nullptr)
      replaceAndRecursivelySimplify(cast<PHINode>(Phi), Only);
  for (Instruction &I : make_early_inc_range(reverse(Block)))
    if (isInstructionTriviallyDead(&I))
      I.eraseFromParent();
}

/// Redirects the branches of \p From to a copy of \p Gate that always goes to
/// \p Target.
static void copyGate(BasicBlock &Gate, ArrayRef<BasicBlock *> From,
                     BasicBlock &Target) {
  ValueToValueMapTy Map;
  BasicBlock *Copy = CloneBasicBlock(&Gate, Map, "", Gate.getParent());
  Copy->moveBefore(&Gate);
  // Incoming values of PHIs are computed before the copy, perhaps by the gate
  // in the iteration before.
  for (Instruction &I : *Copy)
    if (!isa<PHINode>(I))
      RemapInstruction(&I, Map,
                       RF_NoModuleLevelChanges | RF_IgnoreMissingLocals);
  ReplaceInstWithInst(Copy->getTerminator(), BranchInst::Create(&Target));
  for (PHINode &Phi : Target.phis()) {
    Value *V = Phi.getIncomingValueForBlock(&Gate);
    Value *Copied = Map.lookup(V);
    Phi.addIncoming(Copied ? Copied : V, Copy);
  }
  const SmallPtrSet<BasicBlock *, 8> Leaving(From.begin(), From.end());
  for (BasicBlock *Block : {Copy, &Gate})
    for (PHINode &Phi : Block->phis())
      for (unsigned I = Phi.getNumIncomingValues(); I--;)
        if (Leaving.count(Phi.getIncomingBlock(I)) != (Block == Copy))
          Phi.removeIncomingValue(I, /*DeletePHIIfEmpty=*/false);
  for (BasicBlock *Block : From)
    Block->getTerminator()->replaceSuccessorWith(&Gate, Copy);
  rewriteUses(Gate, *Copy, Map);
  simplify(*Copy);
  if (Copy->getFirstNonPHIOrDbg()->isTerminator())
    TryToSimplifyUncondBranchFromEmptyBlock(Copy);
}

/// Redirects predecessors of \p Gate that always leave its loop to the exit.
static void redirectExits(BasicBlock &Gate,
                          function_ref<bool(const BasicBlock &Target)> IsExit) {
  const Instruction &Branch = *Gate.getTerminator();
  if (!isa<PHINode>(Gate.front()) || Branch.getNumSuccessors() < 2 ||
      !canDuplicate(Gate))
    return;
  MapVector<BasicBlock *, SmallVector<BasicBlock *, 4>> Exits;
  for (BasicBlock *Pred : predecessors(&Gate)) {
    BasicBlock *Target =
        getTarget(Branch, getValueOnEdge(*Pred, Gate, Branch.getOperand(0)));
    if (Target && IsExit(*Target))
      Exits[Target].push_back(Pred);
  }
  for (const auto &[Target, From] : Exits)
    copyGate(Gate, From, *Target);
  if (Exits.empty())
    return;
  simplify(Gate);
  ConstantFoldTerminator(&Gate, /*DeleteDeadConditions=*/true);
}

void KGPU::removeLoopGates(Function &F) {
  const auto Gates = findLoopGates(F);
  if (Gates.empty())
    return;
  DenseMap<const BasicBlock *, size_t> Indexes;
  for (const BasicBlock &Block : F)
    Indexes[&Block] = Indexes.size();
  for (CallInst *Call : Gates) {
    BasicBlock *Gate = Call->getParent();
    Call->eraseFromParent();
    redirectExits(*Gate, [&](const BasicBlock &Target) {
      return Indexes.lookup(&Target) > Indexes.lookup(Gate);
    });
    Gate->getTerminator()->setMetadata(Mark::ReconvergingLatch,
                                       MDNode::get(F.getContext(), {}));
  }
}
