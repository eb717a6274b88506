//===- PredicateMoves.cpp - Lower copies and spills of predicates ---------===//

#include "CodeGen/RegAlloc/Rewrite/PredicateMoves.h"
#include "CodeGen/Schedule/InstructionOrder.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/SplitBlock.h"
#include "Support/Recovery.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

/// The temporary register and the opcodes for half or full registers.
struct Width {
  MCRegister Temporary;
  unsigned Bytes;
  unsigned MoveImm, OrImm, OrReg, AndImm, AndReg, GetBit;
  unsigned PrivateLoad, PrivateStore, GlobalLoad, GlobalStore;
};
constexpr Width Half = {HW_TREG16, 2,        HIMOVri, HORri,
                        HORrr,     HANDri,   HANDrr,  HGETBITri,
                        HFLOADp,   HFSTOREp, HILOADg, HISTOREg},
                Full = {HW_TREG32, 4,        IMOVri, ORri,    ORrr,   ANDri,
                        ANDrr,     GETBITri, FLOADp, FSTOREp, ILOADg, ISTOREg};

class PredicateLowering {
public:
  explicit PredicateLowering(MachineFunction &MF)
      : MF(MF), TM(KGPUTargetMachine::get(MF)), TII(*TM.getInstrInfo()) {}

  void run();

private:
  void selectSpillMask();
  Optional<unsigned> findSpillMaskBit(int Slot);
  void finishSpillMask();

  void copy(MachineInstr &MI);
  void spill(MachineInstr &MI);
  void reload(MachineInstr &MI);
  void enlargeSlot(const MachineOperand &Address);

  /// An insertion point.
  struct InsertPoint {
    MachineBasicBlock &MBB;
    MachineBasicBlock::iterator I;
    const DebugLoc &DL;

    InsertPoint(MachineInstr &Before)
        : MBB(*Before.getParent()), I(Before), DL(Before.getDebugLoc()) {}
    InsertPoint(MachineBasicBlock &AtEndOf, const DebugLoc &DL)
        : MBB(AtEndOf), I(AtEndOf.end()), DL(DL) {}
  };
  MachineInstrBuilder build(const InsertPoint &P, unsigned Opcode) {
    return BuildMI(P.MBB, P.I, P.DL, TII.get(Opcode));
  }

  /// Splits the block before \p MI, and inserts a new block in between that is
  /// only executed if \p Pred is true. Returns the end of that block.
  InsertPoint branchOn(Register Pred, MachineInstr &MI);
  void moveImm(const InsertPoint &P, const Width &W, MCRegister Reg,
               int64_t Value) {
    build(P, W.MoveImm).addDef(Reg).addImm(Value).addImm(Mod::Default);
  }
  void setBit(const InsertPoint &P, const Width &W, MCRegister Reg,
              unsigned Bit, bool Value);
  void readBit(const InsertPoint &P, const Width &W, Register Pred,
               MCRegister Reg, unsigned Bit);

  MachineFunction &MF;
  KGPUTargetMachine &TM;
  const KGPUInstrInfo &TII;

  // Spilled predicates.
  const Width *SpillWidth = &Half;
  MCRegister SpillMask = 0; ///< 0 if no register is free.
  SmallMapVector<int, unsigned, 16> SpillMaskBits; ///< By frame index.
};

} // namespace

void KGPU::lowerPredicateMoves(MachineFunction &MF) {
  PredicateLowering(MF).run();
}

void PredicateLowering::run() {
  SmallVector<MachineInstr *, 16> Copies, Spills;
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : MBB)
      switch (MI.getOpcode()) {
      case PREDMOVE:
      case PREDMULTIMOVE:
        Copies.push_back(&MI);
        break;
      case PREDLOADg:
      case PREDSPILLLOAD:
      case PREDSPILLSTORE:
      case PREDSTOREg:
        Spills.push_back(&MI);
        break;
      }
  if (!Spills.empty())
    selectSpillMask();
  for (MachineInstr *MI : Spills) {
    if (MI->mayStore())
      spill(*MI);
    else
      reload(*MI);
    MI->eraseFromParent();
  }
  finishSpillMask();
  for (MachineInstr *MI : Copies) {
    copy(*MI);
    MI->eraseFromParent();
  }
}

//===----------------------------------------------------------------------===//
// Access to single bits
//===----------------------------------------------------------------------===//

PredicateLowering::InsertPoint PredicateLowering::branchOn(Register Pred,
                                                           MachineInstr &MI) {
  MachineBasicBlock &MBB = *MI.getParent();
  MachineBasicBlock *Rest = &splitBefore(MI);
  MachineBasicBlock *WhenTrue = MF.CreateMachineBasicBlock(MBB.getBasicBlock());
  MF.insert(Rest->getIterator(), WhenTrue);
  build({MBB, MI.getDebugLoc()}, BRANCH)
      .addReg(Pred)
      .addMBB(Rest)
      .addImm(Mod::Default | Mod::Neg0);
  MBB.addSuccessor(WhenTrue);
  WhenTrue->addSuccessor(Rest);
  for (const auto &LiveIn : Rest->liveins())
    WhenTrue->addLiveIn(LiveIn);
  return {*WhenTrue, MI.getDebugLoc()};
}

void PredicateLowering::setBit(const InsertPoint &P, const Width &W,
                               MCRegister Reg, unsigned Bit, bool Value) {
  int64_t Mask = Value ? int64_t(1) << Bit : ~(int64_t(1) << Bit);
  if (isInt<10>(Mask)) {
    build(P, Value ? W.OrImm : W.AndImm)
        .addDef(Reg)
        .addReg(Reg)
        .addImm(Mask)
        .addImm(Mod::Default);
    return;
  }
  moveImm(P, W, W.Temporary, Mask);
  build(P, Value ? W.OrReg : W.AndReg)
      .addDef(Reg)
      .addReg(Reg)
      .addReg(W.Temporary)
      .addImm(Mod::Default);
}

void PredicateLowering::readBit(const InsertPoint &P, const Width &W,
                                Register Pred, MCRegister Reg, unsigned Bit) {
  build(P, W.GetBit)
      .addDef(Pred)
      .addReg(Reg)
      .addImm(Bit)
      .addImm(Mod::Default | Mod::PredicateResult);
}

//===----------------------------------------------------------------------===//
// Copies
//===----------------------------------------------------------------------===//

// Sets a bit for each source in a temporary register before it defines the
// first destination.
void PredicateLowering::copy(MachineInstr &MI) {
  // Use the half temporary only if the function needs it for other purposes,
  // too.
  const Width &W = !TM.CompileOpts.DisableReserveHalfRegister &&
                           !MF.getRegInfo().reg_nodbg_empty(HW_TREG16)
                       ? Half
                       : Full;
  const unsigned Count = MI.getNumExplicitDefs();
  auto GetBit = [](Register Pred) { return Pred - P0_0; };
  moveImm(MI, W, W.Temporary, 0);
  SmallVector<Register, 4> Seen;
  for (unsigned I = Count; I < 2 * Count; ++I) {
    Register Src = MI.getOperand(I).getReg();
    if (KGPURegisterInfo::isNullOrDummyReg(Src))
      break;
    if (is_contained(Seen, Src))
      continue;
    Seen.push_back(Src);
    setBit(branchOn(Src, MI), W, W.Temporary, GetBit(Src), true);
  }
  for (unsigned I = 0; I < Count; ++I) {
    Register Dst = MI.getOperand(I).getReg();
    if (KGPURegisterInfo::isNullOrDummyReg(Dst))
      break;
    readBit(MI, W, Dst, W.Temporary, GetBit(MI.getOperand(Count + I).getReg()));
  }
}

//===----------------------------------------------------------------------===//
// Spills and reloads
//===----------------------------------------------------------------------===//

void PredicateLowering::selectSpillMask() {
  const KGPURegisterInfo &TRI = *TM.getRegisterInfo();
  const bool SinglePool = TM.getRegFileMode() == RegFile_SinglePool;
  // A second free register is needed as a temporary.
  SmallVector<MCPhysReg, 2> Free;
  if (TRI.findFreePhyResWithCompute(Free, MF, &HalfRCRegClass, 2, SinglePool)) {
    SpillMask = Free.front();
  } else if (Free.empty() && TM.CompileOpts.DisableReserveHalfRegister) {
    SpillWidth = &Full;
    if (TRI.findFreePhyResWithCompute(Free, MF, &FullRCRegClass, 1, SinglePool))
      SpillMask = Free.front();
  }
}

Optional<unsigned> PredicateLowering::findSpillMaskBit(int Slot) {
  constexpr unsigned NumBits = 16;
  if (!SpillMask)
    return None;
  auto It = SpillMaskBits.find(Slot);
  if (It != SpillMaskBits.end())
    return It->second;
  if (SpillMaskBits.size() == NumBits)
    return None;
  unsigned Next = SpillMaskBits.size();
  SpillMaskBits.insert({Slot, Next});
  return Next;
}

void PredicateLowering::finishSpillMask() {
  if (SpillMaskBits.empty())
    return;
  // The register is live in most of the function.
  KGPURegisterInfo::reserveForFunction(MF, SpillMask);
  MachineBasicBlock *Entry = TM.Preambles.getMainShaderEntryBlock(MF);
  while (Entry->empty())
    Entry = Entry->getNextNode();
  moveImm(Entry->front(), *SpillWidth, SpillMask, 0);

  // Keep slots that other instructions access, too.
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &MI : MBB)
      for (const MachineOperand &MO : MI.operands())
        if (MO.isFI())
          SpillMaskBits.erase(MO.getIndex());
  for (auto [Slot, Bit] : SpillMaskBits)
    MF.getFrameInfo().RemoveStackObject(Slot);
}

/// Returns the value of \p Pred at \p MI if the only branch to that block
/// depends on it.
static Optional<bool> findKnownValue(MachineInstr &MI, Register Pred,
                                     const TargetInstrInfo &TII) {
  const MachineBasicBlock &MBB = *MI.getParent();
  if (MBB.pred_size() != 1)
    return None;
  MachineBasicBlock &Before = **MBB.pred_begin();
  MachineBasicBlock *Taken = nullptr, *Other = nullptr;
  SmallVector<MachineOperand, 3> Cond;
  if (TII.analyzeBranch(Before, Taken, Other, Cond) || Cond.size() != 3 ||
      Cond[0].getImm() != BRANCH || Cond[1].getReg() != Pred ||
      Taken == (Other ? Other : Before.getNextNode()))
    return None;
  if (findWriter(MI, Pred).MI)
    return None;
  bool IfFalse = Mod::SrcMod[0].get(Cond[2].getImm()) == Mod::Negate;
  return (Taken == &MBB) != IfFalse;
}

void PredicateLowering::spill(MachineInstr &MI) {
  const Width &W = *SpillWidth;
  const Register Pred = MI.getOperand(2).getReg();
  const bool IsPrivate = MI.getOpcode() == PREDSPILLSTORE;
  Optional<unsigned> Bit;
  if (IsPrivate && MI.getOperand(0).isFI())
    Bit = findSpillMaskBit(MI.getOperand(0).getIndex());
  if (Bit) {
    Optional<bool> Known = findKnownValue(MI, Pred, TII);
    setBit(MI, W, SpillMask, *Bit, Known.getValueOr(false));
    if (!Known)
      setBit(branchOn(Pred, MI), W, SpillMask, *Bit, true);
    return;
  }
  moveImm(MI, W, W.Temporary, 0);
  moveImm(branchOn(Pred, MI), W, W.Temporary, 1);
  enlargeSlot(MI.getOperand(0));
  build(MI, IsPrivate ? W.PrivateStore : W.GlobalStore)
      .add(MI.getOperand(0))
      .add(MI.getOperand(1))
      .addReg(W.Temporary)
      .addReg(HW_NULL0)
      .addReg(HW_NULL1)
      .addReg(HW_NULL2)
      .addImm(1)
      .addImm(Mod::Default)
      .cloneMemRefs(MI);
}

void PredicateLowering::reload(MachineInstr &MI) {
  const Width &W = *SpillWidth;
  const Register Pred = MI.getOperand(0).getReg();
  const bool IsPrivate = MI.getOpcode() == PREDSPILLLOAD;
  if (IsPrivate && MI.getOperand(1).isFI())
    if (auto Bit = findSpillMaskBit(MI.getOperand(1).getIndex()))
      return readBit(MI, W, Pred, SpillMask, *Bit);
  enlargeSlot(MI.getOperand(1));
  build(MI, IsPrivate ? W.PrivateLoad : W.GlobalLoad)
      .addDef(W.Temporary)
      .add(MI.getOperand(1))
      .add(MI.getOperand(2))
      .addImm(1)
      .addImm(Mod::Default)
      .cloneMemRefs(MI);
  readBit(MI, W, Pred, W.Temporary, 0);
}

// Slots of predicates have the size of a half register.
void PredicateLowering::enlargeSlot(const MachineOperand &Address) {
  MachineFrameInfo &MFI = MF.getFrameInfo();
  if (!Address.isFI() ||
      MFI.getObjectSize(Address.getIndex()) >= SpillWidth->Bytes)
    return;
  MFI.setObjectSize(Address.getIndex(), SpillWidth->Bytes);
  MFI.setObjectAlignment(Address.getIndex(), Align(SpillWidth->Bytes));
}
