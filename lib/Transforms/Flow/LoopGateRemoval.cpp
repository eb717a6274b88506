//===- LoopGateRemoval.cpp - Exits that don't pass a gate -----------------===//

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

/// What \p V is for those that come from \p Before to \p Gate; null if that
/// isn't known.
static Constant *getValueFrom(const BasicBlock &Before, const BasicBlock &Gate,
                              Value *V, unsigned Depth = 0) {
  constexpr unsigned MostDepth = 4;
  auto *I = dyn_cast<Instruction>(V);
  if (!I)
    return dyn_cast<Constant>(V);
  if (I->getParent() != &Gate || Depth == MostDepth)
    return nullptr;
  if (auto *Phi = dyn_cast<PHINode>(I))
    return dyn_cast<Constant>(Phi->getIncomingValueForBlock(&Before));
  SmallVector<Constant *, 3> Operands;
  for (Value *Operand : I->operands()) {
    Constant *C = getValueFrom(Before, Gate, Operand, Depth + 1);
    if (!C)
      return nullptr;
    Operands.push_back(C);
  }
  const DataLayout &Layout = Gate.getModule()->getDataLayout();
  if (const auto *Test = dyn_cast<CmpInst>(I))
    return ConstantFoldCompareInstOperands(Test->getPredicate(), Operands[0],
                                           Operands[1], Layout);
  return ConstantFoldInstOperands(I, Operands, Layout);
}

/// Where \p Branch leads if it depends on \p Value.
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

/// Whether lanes that leave may run \p Gate on their own.
static bool canCopy(const BasicBlock &Gate) {
  constexpr unsigned MostCopied = 8;
  unsigned Size = 0;
  for (const Instruction &I : Gate) {
    if (isa<PHINode>(I) || I.isTerminator())
      continue;
    const auto *Call = dyn_cast<CallBase>(&I);
    if (I.mayReadOrWriteMemory() || (Call && Call->isConvergent()) ||
        ++Size > MostCopied)
      return false;
  }
  return true;
}

/// Whoever uses what \p Gate computes may now come from \p Copy.
static void joinValues(BasicBlock &Gate, BasicBlock &Copy,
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

/// Replaces phis of \p Block that have a single value, and removes what is
/// unused then.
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

/// Lets \p From lead to a copy of \p Gate in front of it that goes on to
/// \p Target alone.
static void copyGate(BasicBlock &Gate, ArrayRef<BasicBlock *> From,
                     BasicBlock &Target) {
  ValueToValueMapTy Map;
  BasicBlock *Copy = CloneBasicBlock(&Gate, Map, "", Gate.getParent());
  Copy->moveBefore(&Gate);
  // What a path brings along was computed before.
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
  joinValues(Gate, *Copy, Map);
  simplify(*Copy);
  if (Copy->getFirstNonPHIOrDbg()->isTerminator())
    TryToSimplifyUncondBranchFromEmptyBlock(Copy);
}

/// Lets lanes that leave the loop of \p Gate do so from where they are.
static void addExits(BasicBlock &Gate,
                     function_ref<bool(const BasicBlock &Target)> IsBehind) {
  const Instruction &Branch = *Gate.getTerminator();
  if (!isa<PHINode>(Gate.front()) || Branch.getNumSuccessors() < 2 ||
      !canCopy(Gate))
    return;
  MapVector<BasicBlock *, SmallVector<BasicBlock *, 4>> Exits;
  for (BasicBlock *Before : predecessors(&Gate)) {
    BasicBlock *Target =
        getTarget(Branch, getValueFrom(*Before, Gate, Branch.getOperand(0)));
    if (Target && IsBehind(*Target))
      Exits[Target].push_back(Before);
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
  DenseMap<const BasicBlock *, size_t> Places;
  for (const BasicBlock &Block : F)
    Places[&Block] = Places.size();
  for (CallInst *Call : Gates) {
    BasicBlock *Gate = Call->getParent();
    Call->eraseFromParent();
    addExits(*Gate, [&](const BasicBlock &Target) {
      return Places.lookup(&Target) > Places.lookup(Gate);
    });
    Gate->getTerminator()->setMetadata(Mark::EndsIteration,
                                       MDNode::get(F.getContext(), {}));
  }
}
