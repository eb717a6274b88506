//===- Predication.cpp - Predicate small branches (if-conversion) ---------===//

#include "CodeGen/Late/PostLatency/Predication.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/Late/Nops.h"
#include "CodeGen/Target/Instr/InstrPredicates.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Support/Recovery.h"

using namespace llvm;
using namespace llvm::KGPU;

using Info = KGPUInstrInfo;

namespace {

/// A diamond of single blocks, or a triangle.
struct Region {
  MachineBasicBlock *Head = nullptr;
  /// The sides for each value of the predicate; one is null in a triangle.
  MachineBasicBlock *WhenTrue = nullptr, *WhenFalse = nullptr;
  MachineBasicBlock *Join = nullptr;

  MachineInstr &getBranch() const { return Head->back(); }
};

} // namespace

//===----------------------------------------------------------------------===//
// Candidates
//===----------------------------------------------------------------------===//

static bool isConstant(const MachineOperand &MO) {
  return MO.isImm() || MO.isCImm() || MO.isFPImm() ||
         (MO.isReg() && MO.getReg() &&
          KGPURegisterInfo::isConstReg(MO.getReg()));
}

static const MachineInstr *findDefBefore(const MachineInstr &MI, Register Reg) {
  for (auto I = std::next(MI.getReverseIterator()),
            E = MI.getParent()->instr_rend();
       I != E; ++I)
    if (I->definesRegister(Reg))
      return &*I;
  return nullptr;
}

/// Whether \p Pred is known to be uniform from definitions in the same block.
static bool isUniform(const MachineInstr &MI, Register Pred) {
  const MachineInstr *Compare = findDefBefore(MI, Pred);
  if (!Compare || !ALU2InstrInfo::isCompareInstruction(*Compare))
    return false;
  const MachineOperand &A = Compare->getOperand(1), &B = Compare->getOperand(2);
  if (isConstant(A) || isConstant(B)) {
    if (isConstant(A) && isConstant(B))
      return true;
    const MachineInstr *Def =
        findDefBefore(*Compare, (isConstant(A) ? B : A).getReg());
    if (!Def)
      return false;
    if (InstrKind(*Def).is(FMOVri, FMOVrr, HFMOVri, HFMOVrr, HIMOVri, HIMOVrr,
                           IMOVri, IMOVrr))
      return isConstant(Def->getOperand(1));
    return Info::getInstrClass(*Def) == KIC_ALU2 &&
           isConstant(Def->getOperand(1)) && isConstant(Def->getOperand(2));
  }
  return false;
}

/// Whether all instructions of \p MBB can be predicated.
static bool isSafeToPred(const MachineBasicBlock &MBB, bool MayHaveAliases) {
  return MBB.pred_size() == 1 && all_of(MBB, [&](const MachineInstr &MI) {
           if (!MayHaveAliases && Info::isAliasCandidate(MI))
             return false;
           if (InstrInfo::isPredDef(MI) || InstrKind(MI).is(BAR, BARg, BARl))
             return false;
           return Info::getInstrClass(MI) != KIC_FLOW ||
                  InstrKind(MI).is(JUMP, NOP);
         });
}

static unsigned getRealSize(const MachineBasicBlock *MBB) {
  unsigned Size = 0;
  if (MBB)
    for (const MachineInstr &MI : *MBB)
      Size += Info::getRealSize(MI);
  return Size;
}

static bool isSmall(const MachineBasicBlock *A, const MachineBasicBlock *B,
                    bool IsPredicatedBranchMode) {
  constexpr unsigned MaxWords = 2048, MaxInstrs = 16;
  if (IsPredicatedBranchMode)
    return getRealSize(A) + getRealSize(B) < MaxWords;
  return (!A || A->size() <= MaxInstrs) && (!B || B->size() <= MaxInstrs);
}

/// Finds the sides of the branch at the end of the head, and their join.
/// Returns false if a side has several blocks.
static bool findSides(Region &R) {
  MachineBasicBlock &Head = *R.Head, *Taken = nullptr, *Other = nullptr;
  SmallVector<MachineOperand, 3> Cond;
  if (Head.getParent()->getSubtarget().getInstrInfo()->analyzeBranch(
          Head, Taken, Other, Cond) ||
      !Taken || Cond.empty())
    return false;
  if (!Other)
    for (MachineBasicBlock *Next : Head.successors())
      if (Next != Taken && !Other)
        Other = Next;
  if (!Other)
    return false;
  // A target that ends the program, or that follows the other side, is the
  // join.
  MachineBasicBlock *Join = Taken;
  if (Taken->succ_empty() ||
      (Other->succ_size() == 1 && *Other->succ_begin() == Taken))
    Taken = nullptr;
  else if (Taken->succ_size() == 1)
    Join = *Taken->succ_begin();
  else
    return false;
  if (Other == Join)
    Other = nullptr;
  if ((Other && (Other->succ_size() != 1 || *Other->succ_begin() != Join)) ||
      (!Taken && !Other))
    return false;
  R.WhenTrue = Taken;
  R.WhenFalse = Other;
  R.Join = Join;
  // The sides have to follow the head in the layout, the fall-through one
  // first.
  return Head.isLayoutSuccessor(Other ? Other : Taken) &&
         (!Taken || !Other || Other->isLayoutSuccessor(Taken));
}

/// Whether the branch at the end of \p Head can be predicated. If so, \p R is
/// its region.
static bool canApplyPred(MachineBasicBlock &Head, Region &R) {
  if (Head.size() < 2 || Head.hasAddressTaken() ||
      Head.back().getOpcode() != BRANCH ||
      Head.back().getOperand(0).getReg() != P0_0)
    return false;
  const uint64_t Word = Info::getModifierVal(Head.back());
  if (const unsigned Hint = Mod::WavePairSplit.get(Word);
      getTargetFeatureFlag(KF_SUBGROUP_SIZE_IS_WAVE_SIZE) && Hint != 0 &&
      Hint != Mod::WavePairSplit.max())
    return false;
  R.Head = &Head;
  if (!findSides(R))
    return false;

  const bool Mode =
      KGPUTargetMachine::get(*Head.getParent()).CompileOpts.JoinPointFlag;
  const KGPUWorkarounds &Has = getTargetFeatures().getWorkarounds();
  const bool MayHaveAliases =
      Mode || !(Has.NoAliasInPredicationMk5() || Has.NoAliasInPredicationMk6());
  for (const MachineBasicBlock *Side : {R.WhenTrue, R.WhenFalse})
    if (Side &&
        (Side->hasAddressTaken() || !isSafeToPred(*Side, MayHaveAliases)))
      return false;
  if (!isSmall(R.WhenTrue, R.WhenFalse, Mode) || isUniform(Head.back(), P0_0))
    return false;
  if (Mod::SrcMod[0].get(Word) & Mod::Negate)
    std::swap(R.WhenTrue, R.WhenFalse);
  return true;
}

//===----------------------------------------------------------------------===//
// Rewriting
//===----------------------------------------------------------------------===//

/// Makes the join the next block in the layout, with predecessors only in the
/// region, if necessary by a new block.
static void separateJoin(Region &R, MachineBasicBlock &Last) {
  if (Last.isLayoutSuccessor(R.Join) && R.Join->pred_size() < 3)
    return;
  MachineFunction &MF = *Last.getParent();
  MachineBasicBlock *New = MF.CreateMachineBasicBlock();
  MF.insert(std::next(Last.getIterator()), New);
  New->splice(New->end(), &Last, Last.getFirstTerminator(), Last.end());
  for (const auto &LiveIn : R.Join->liveins())
    New->addLiveIn(LiveIn);
  for (MachineBasicBlock *MBB : {R.Head, R.WhenTrue, R.WhenFalse})
    if (MBB && MBB->isSuccessor(R.Join))
      MBB->replaceSuccessor(R.Join, New);
  New->addSuccessor(R.Join);
  R.Join = New;
}

static void clearJoinPoint(MachineBasicBlock *MBB) {
  if (MBB && !MBB->empty())
    Info::resetJoinPoint(MBB->front());
}

static void predicate(Region R) {
  const TargetInstrInfo &TII =
      *R.Head->getParent()->getSubtarget().getInstrInfo();
  MachineInstr &Branch = R.getBranch();
  const DebugLoc DL = Branch.getDebugLoc();
  const uint64_t Word = Info::getModifierVal(Branch);
  MachineBasicBlock *First = R.WhenTrue && R.Head->isLayoutSuccessor(R.WhenTrue)
                                 ? R.WhenTrue
                                 : R.WhenFalse;
  MachineBasicBlock *Second = First == R.WhenTrue ? R.WhenFalse : R.WhenTrue;
  MachineBasicBlock &Last = Second ? *Second : *First;
  separateJoin(R, Last);

  // Lanes reconverge only at the end of the region.
  clearJoinPoint(R.WhenTrue);
  clearJoinPoint(R.WhenFalse);
  if (R.Join->pred_size() == 1)
    clearJoinPoint(R.Join);
  // Each side falls through to the next block, and reads the predicate at its
  // end.
  for (MachineBasicBlock *Side : {First, &Last}) {
    const unsigned NumJumps = TII.removeBranch(*Side);
    KCLC_ASSERT(NumJumps <= 1 && "Inconsistent CFG");
    if (!Side->isLiveIn(P0_0))
      Side->addLiveIn(P0_0);
  }
  if (Second)
    First->replaceSuccessor(R.Join, Second);
  for (MachineBasicBlock *Next : SmallVector<MachineBasicBlock *, 2>(
           R.Head->succ_begin(), R.Head->succ_end()))
    if (Next != First)
      R.Head->removeSuccessor(Next);
  Branch.eraseFromParent();

  const auto Begin = [&](MachineBasicBlock &Before, MachineBasicBlock *Side) {
    return BuildMI(&Before, DL, TII.get(Side == R.WhenTrue ? PREDT : PREDF))
        .addReg(P0_0)
        .addMBB(Side->getNextNode())
        .addImm(Mod::Default)
        .getInstr();
  };
  MachineInstr *Start = Begin(*R.Head, First);
  if (const uint64_t Syncs = Word & (Mod::Sync | Mod::SyncShort))
    Start = &insertNop(*R.Head, Start, DL, /*Repeat=*/0, Syncs | Mod::Default);
  if (Info::carriesJoinPointBit(Word))
    Info::attachJoinPoint(*Start);
  if (Second)
    Begin(*First, Second);
  BuildMI(&Last, DL, TII.get(PREDE)).addReg(P0_0).addImm(Mod::Default);

  // The new predicate takes effect after some cycles.
  if (Second && getTargetFeatureFlag(KF_WIDE_PREDICATION_NOP))
    insertNop(*Second, Second->begin(), DL, /*Repeat=*/4, 1);
  if (getTargetFeatureFlag(KF_INSTR_LEVEL_PREDICATION))
    insertNop(*R.Join, R.Join->begin(), DL, /*Repeat=*/6, 1);
}

void KGPU::predicateSmallRegions(MachineFunction &MF) {
  if (!getTargetFeatureFlag(KF_PREDICATE_SMALL_REGIONS) ||
      !KGPUTargetMachine::get(MF).CompileOpts.PredicationFlag)
    return;
  Region R;
  for (MachineBasicBlock &MBB : MF)
    if (canApplyPred(MBB, R))
      predicate(R);
}
