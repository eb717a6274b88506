//===- ModifierQueries.cpp - Read and change modifiers --------------------===//

#include "CodeGen/Target/Instr/ModifierQueries.h"
#include "CodeGen/Target/KGPUTargetMachine.h"

using namespace llvm;

// N counts back from 1, the last explicit operand, which holds the modifier word. Implicit
// operands come after it and are not counted. N must not exceed the number of explicit operands,
// or the unsigned index wraps around.
static MachineOperand &fromEnd(MachineInstr &MI, unsigned N) {
  return MI.getOperand(MI.getNumExplicitOperands() - N);
}

void KGPUModifierQueries::setModifierVal(MachineInstr &MI, uint64_t Word) {
  KCLC_ASSERT(getModifierOpd(MI));
  fromEnd(MI, 1).setImm(Word);
}

bool KGPUModifierQueries::hasModifierVal(const MachineInstr &MI) {
  if (getInstrClass(MI) == KIC_INTERNAL || !getModifierOpd(MI))
    return false;
  // A CALL only counts as having a modifier word if its operand 0 is a register.
  return MI.getOpcode() != KGPU::CALL || MI.getOperand(0).isReg();
}

Mod::srcModifiers KGPUModifierQueries::getSrcModVal(const MachineInstr &MI,
                                                    unsigned Src) {
  // A source number of 3 or more gives None here, while setSrcModVal asserts on it.
  return Src < 3 ? srcModifiers(Mod::SrcMod[Src].get(getModifierVal(MI)))
                 : Mod::None;
}

void KGPUModifierQueries::setSrcModVal(MachineInstr &MI, unsigned Src,
                                       srcModifiers Value) {
  KCLC_ASSERT(Src < 3 && "bad src index");
  // Reads the whole word, changes one field and writes it back, so the other modifiers survive.
  uint64_t Word = getModifierVal(MI);
  Mod::SrcMod[Src].set(Word, Value);
  setModifierVal(MI, Word);
}

static void setFlag(MachineInstr &MI, BitField Flag, bool Value) {
  // The count must be tested first, since fromEnd would index before the first operand of an
  // instruction without any. If the last explicit operand is no immediate, the flag is dropped
  // silently.
  if (!MI.getNumExplicitOperands() || !fromEnd(MI, 1).isImm())
    return;
  uint64_t Word = fromEnd(MI, 1).getImm();
  Flag.set(Word, Value);
  fromEnd(MI, 1).setImm(Word);
}

void KGPUModifierQueries::attachJoinPoint(MachineInstr &MI) {
  bool NeedsNop = false;
  switch (MI.getOpcode()) {
  case TargetOpcode::INLINEASM:
  case KGPU::END:
  case KGPU::RETn:
    NeedsNop = true;
    break;
  case KGPU::PREDT:
  case KGPU::PREDF:
    // Without this option, the predicate instructions carry the flag themselves, like those not
    // listed here.
    NeedsNop = KGPUTargetMachine::get(*MI.getMF()).CompileOpts.JoinPointFlag;
    break;
  }
  if (!NeedsNop)
    return setFlag(MI, Mod::JoinPoint, true);
  const TargetInstrInfo &TII = *MI.getMF()->getSubtarget().getInstrInfo();
  // MI itself stays unchanged. The NOP goes directly before it, and its modifier word has only the
  // join point bit.
  BuildMI(*MI.getParent(), MI, DebugLoc(), TII.get(KGPU::NOP))
      .addImm(0)
      .addImm(Mod::JoinPoint.mask());
}

void KGPUModifierQueries::resetJoinPoint(MachineInstr &MI) {
  setFlag(MI, Mod::JoinPoint, false);
}

void KGPUModifierQueries::setUnlockBit(MachineInstr &MI) {
  setFlag(MI, Mod::Unlock, true);
}
