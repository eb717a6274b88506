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
  void write(MCRegister Reg, const RegValue &Value);
  void clear() { Values.clear(); }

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

/// Whether the register that \p MI writes has the value that is \p Moved.
static bool isRedundant(const MachineInstr &MI, const RegValue &Moved,
                        const KnownValues &Known) {
  const MCRegister Dst = MI.getOperand(0).getReg().asMCReg();
  return Moved.Source == Dst || Known.holds(Dst, Moved) ||
         (Moved.Source && Known.isCopyOf(Moved.Source, Dst));
}

static void removeFrom(MachineBasicBlock &Block, bool SinglePool,
                       LongLived &Kept) {
  KnownValues Known(SinglePool);
  for (MachineInstr &MI : make_early_inc_range(Block)) {
    if (MI.isDebugInstr())
      continue;
    const RegValue Moved = isPlainMove(MI) ? Known.getMoved(MI) : RegValue{};
    if (Moved.Kind != RegValue::Unknown && isRedundant(MI, Moved, Known)) {
      keepAlive(MI.getOperand(0).getReg().asMCReg(),
                Block.getParent()->getRegInfo(), Kept);
      MI.eraseFromParent();
      continue;
    }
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
    removeFrom(MBB, SinglePool, Kept);
}
