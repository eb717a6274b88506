//===- InstrPredicates.h - Shared tests of instructions ---------*- C++ -*-===//
//
// Predicates that look into vector instructions, at whole blocks, or at the
// uses of a register, and the instructions that keep registers alive.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_INSTRPREDICATES_H
#define KCLC_CODEGEN_TARGET_INSTR_INSTRPREDICATES_H

#include "CodeGen/Target/Instr/OpcodeQueries.h"
#include "llvm/CodeGen/MachineBasicBlock.h"

namespace llvm {
namespace KGPU {
namespace InstrInfo {

inline bool isPixelInterpolatorInstr(InstrKind K) {
  return K.is(IBARY, ICONST, ITEX, ITEXMUL);
}
/// Others must wait for its results with a flag.
inline bool useRequiresSync(InstrKind K) {
  return K.getClass() >= KIC_EFU && K.getClass() <= KIC_LDST;
}
inline bool isSyncInstr(InstrKind K) { return K.getClass() == KIC_SYNC; }
inline bool isMOVCVTInstr(InstrKind K) { return K.getClass() == KIC_MOV; }
inline bool isVectorInstr(InstrKind K) { return K.is(VECTORr); }
// A vector instruction has the class of the operation that it repeats.
bool isALU2Instr(const MachineInstr &MI);
bool isALU3Instr(const MachineInstr &MI);
inline bool isALUInstr(const MachineInstr &MI) {
  return isALU2Instr(MI) || isALU3Instr(MI) || isMOVCVTInstr(MI);
}
inline bool isCombineInstr(InstrKind K) {
  return KGPUOpcodeQueries::isCombineInstruction(K);
}
inline bool isKILLInstr(InstrKind K) { return KGPUOpcodeQueries::isKILL(K); }
/// May stand at the end of a program.
inline bool isENDInstr(InstrKind K) {
  return K.is(CHMASK, CHSH, END, NOP, RETn);
}
inline bool isCSEOptimizableInstr(InstrKind K) { return K.is(ZEROINIT_HIREG); }
inline bool isGloballyLiveInValInstr(InstrKind K) {
  return K.getClass() == KIC_INTERNAL;
}

/// Defines a predicate.
bool isPredDef(const MachineInstr &MI);
bool accessesPhysPredRegs(const MachineInstr &MI);

bool hasBarrierInstr(const MachineBasicBlock &MBB);
/// The block begins or ends the preamble.
bool hasPreambleInstr(const MachineBasicBlock &MBB);
/// The block ends in a branch that one fiber of the subgroup takes.
bool hasGetOneOrGetLastInstr(const MachineBasicBlock &MBB);

/// Nothing ties \p Reg to the registers around it.
bool isSafeToSplitLiveInterval(Register Reg, const MachineFunction &MF);
/// \p B may move behind \p A without changing a uniform register that lives
/// from \p A into the block behind it.
bool isBlockMoveUGPRSafe(const MachineBasicBlock &A,
                         const MachineBasicBlock &B);
/// \p A may be merged into \p B although both compute \p Reg.
bool isCSEOptimizableMBB(const MachineBasicBlock &A, const MachineBasicBlock &B,
                         const MachineRegisterInfo &MRI, Register Reg);

} // namespace InstrInfo

/// Writes the modifiers behind an instruction of a machine function dump.
void printModifier(raw_ostream &OS, const MachineInstr &MI);

} // namespace KGPU

struct FakeInstrBuilder {
  /// Cuts a COMBINEVEC at the operands that cannot be part of a vector: those
  /// that are no registers, or registers that nothing defines.
  static void splitCombineInstr(MachineInstr &MI);
  /// Keeps registers alive up to \p I.
  static void buildExtendRegUse(MachineBasicBlock &MBB,
                                MachineBasicBlock::iterator I,
                                ArrayRef<Register> Regs);
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_INSTRPREDICATES_H
