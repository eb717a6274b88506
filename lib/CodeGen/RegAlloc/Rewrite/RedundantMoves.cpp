//===- RedundantMoves.cpp - Moves of values that are there already --------===//

#include "CodeGen/RegAlloc/Rewrite/RedundantMoves.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "llvm/CodeGen/MachineFunction.h"

using namespace llvm;

namespace {

/// What a register is known to hold. A version counts the writes of a register,
/// so that a copy is forgotten once its source has changed.
struct RegValue {
  enum { Unknown, Immediate, CopyOf } Kind;
  const MachineOperand *Value;
  MCRegister Source;
  unsigned SourceVersion;

  bool operator==(const RegValue &O) const {
    if (Kind != O.Kind || Kind == Unknown)
      return false;
    return Kind == Immediate
               ? Value->isIdenticalTo(*O.Value)
               : Source == O.Source && SourceVersion == O.SourceVersion;
  }
};

class KnownValues {
public:
  explicit KnownValues(bool SinglePool) : SinglePool(SinglePool) {}

  RegValue getMoved(const MachineInstr &MI) const;
  bool holds(MCRegister Reg, const RegValue &Value) const {
    const auto Found = Values.find(Reg);
    return Found != Values.end() && Found->second == Value;
  }
  /// Whether \p Copy still has the value that it got from \p Reg.
  bool isCopyOf(MCRegister Copy, MCRegister Reg) const {
    return holds(Copy, {RegValue::CopyOf, nullptr, Reg, Versions.lookup(Reg)});
  }
  /// Where the value of \p Copy came from and still is; itself if nowhere.
  MCRegister getSource(MCRegister Copy) const {
    const auto Found = Values.find(Copy);
    return Found != Values.end() && Found->second.Kind == RegValue::CopyOf &&
                   Found->second.SourceVersion ==
                       Versions.lookup(Found->second.Source)
               ? Found->second.Source
               : Copy;
  }
  void write(MCRegister Reg, const RegValue &Value);
  void clear() { Values.clear(); }
  bool empty() const { return Values.empty(); }

private:
  bool SinglePool;
  DenseMap<unsigned, RegValue> Values;
  DenseMap<unsigned, unsigned> Versions;
};

} // namespace

RegValue KnownValues::getMoved(const MachineInstr &MI) const {
  RegValue Moved{};
  switch (MI.getOpcode()) {
  case KGPU::FMOVri:
  case KGPU::HFMOVri:
  case KGPU::IMOVri:
  case KGPU::HIMOVri:
    Moved.Kind = RegValue::Immediate;
    Moved.Value = &MI.getOperand(1);
    break;
  case KGPU::FMOVrr:
  case KGPU::HFMOVrr:
  case KGPU::IMOVrr:
  case KGPU::HIMOVrr:
    Moved.Kind = RegValue::CopyOf;
    Moved.Source = MI.getOperand(1).getReg().asMCReg();
    Moved.SourceVersion = Versions.lookup(Moved.Source);
    break;
  default:
    break;
  }
  return Moved;
}

void KnownValues::write(MCRegister Reg, const RegValue &Value) {
  if (Values.empty() && Value.Kind == RegValue::Unknown)
    return;
  SmallVector<MCPhysReg, 2> Aliases;
  KGPURegisterInfo::getGPRAliasRegisters(Aliases, Reg, SinglePool);
  for (MCPhysReg Alias : Aliases) {
    ++Versions[Alias];
    Values.erase(Alias);
  }
  ++Versions[Reg];
  if (Value.Kind == RegValue::Unknown)
    Values.erase(Reg);
  else
    Values[Reg] = Value;
}

/// Repeats, relative addresses and modifiers make more of an opcode than a
/// copy.
static bool isPlainMove(const MachineInstr &MI) {
  return MI.getNumExplicitOperands() == 3 && MI.getOperand(2).isImm() &&
         MI.getOperand(2).getImm() == 1;
}

static bool isGeneral(MCRegister Reg) {
  return KGPU::FullRCRegClass.contains(Reg) ||
         KGPU::HalfRCRegClass.contains(Reg);
}

/// Registers that no instruction of the function claims to be the last to write
/// or to read any more.
using LongLived = SmallDenseSet<unsigned, 16>;

/// The value of \p Reg lives on beyond the instructions that thought to be the
/// last to write or to read it.
static void keepAlive(MCRegister Reg, MachineRegisterInfo &MRI,
                      LongLived &Kept) {
  if (!Kept.insert(Reg).second)
    return;
  MRI.clearKillFlags(Reg);
  for (MachineOperand &Def : MRI.def_operands(Reg))
    Def.setIsDead(false);
}

/// Whether each register operand of \p MI stands for itself alone. Repeats,
/// indexes, interpolations, matrices and moves of several registers lead from
/// one to the next.
static bool readsSingleRegisters(const MachineInstr &MI) {
  if (MI.getNumExplicitDefs() != 1 || KGPUInstrInfo::isRelAddrInstruction(MI) ||
      KGPUInstrInfo::isInterpolationInstr(MI) ||
      KGPUInstrInfoBase::getDestRptVal(MI))
    return false;
  switch (KGPUInstrInfo::getInstrClass(MI)) {
  case KIC_ALU2:
  case KIC_ALU3:
    return true;
  case KIC_MOV:
    return isPlainMove(MI) || MI.getOpcode() == KGPU::CVTr;
  default:
    return false;
  }
}

/// Lets arithmetic read what was copied, which is there earlier than the copy.
static void readSources(MachineInstr &MI, const KnownValues &Known,
                        LongLived &Kept) {
  if (Known.empty() || !readsSingleRegisters(MI))
    return;
  for (MachineOperand &MO : MI.explicit_uses()) {
    if (!MO.isReg() || !MO.getReg() || MO.isTied())
      continue;
    const MCRegister Reg = MO.getReg().asMCReg(), Source = Known.getSource(Reg);
    if (Source == Reg || !isGeneral(Reg) || !isGeneral(Source))
      continue;
    MO.setReg(Source);
    MO.setIsKill(false);
    keepAlive(Source, MI.getMF()->getRegInfo(), Kept);
  }
}

static void removeRedundantMoves(MachineBasicBlock &MBB, bool SinglePool,
                                 LongLived &Kept) {
  KnownValues Known(SinglePool);
  for (MachineInstr &MI : make_early_inc_range(MBB)) {
    if (MI.isDebugInstr())
      continue;
    const RegValue Moved = isPlainMove(MI) ? Known.getMoved(MI) : RegValue{};
    if (Moved.Kind != RegValue::Unknown) {
      const MCRegister Dst = MI.getOperand(0).getReg().asMCReg();
      if (Moved.Source == Dst || Known.holds(Dst, Moved) ||
          (Moved.Source && Known.isCopyOf(Moved.Source, Dst))) {
        keepAlive(Dst, MBB.getParent()->getRegInfo(), Kept);
        MI.eraseFromParent();
        continue;
      }
    }
    readSources(MI, Known, Kept);
    for (const MachineOperand &MO : MI.operands()) {
      if (MO.isRegMask())
        Known.clear();
      else if (MO.isReg() && MO.isDef() && MO.getReg())
        Known.write(MO.getReg().asMCReg(), Moved);
    }
  }
}

void KGPU::removeRedundantMoves(MachineFunction &MF, bool SinglePool) {
  LongLived Kept;
  for (MachineBasicBlock &MBB : MF)
    ::removeRedundantMoves(MBB, SinglePool, Kept);
}
