//===- MOVCVTInstrInfo.h - Moves and conversions ----------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_CLASSES_MOVCVTINSTRINFO_H
#define KCLC_CODEGEN_TARGET_INSTR_CLASSES_MOVCVTINSTRINFO_H

#include "CodeGen/Target/Instr/OperandQueries.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/ValueTypes.h"

namespace llvm {

class MCInst;

struct MOVCVTInstrInfo {
  static bool isCVTInstr(InstrKind K) { return K.has(KGPU::MOV::Convert); }
  /// The two data types of a conversion in one immediate.
  static constexpr unsigned getCVTTypes(KGPU_DATA_TYPE Src,
                                        KGPU_DATA_TYPE Dst) {
    return Src << 8 | Dst;
  }
  static int64_t getCVTTypeOpd(const MachineInstr &MI) {
    return MI.getOperand(MI.getNumExplicitOperands() - 2).getImm();
  }
  // KGPU_DT_INVALID for other classes.
  static unsigned getSrcDataType(const MachineInstr &MI);
  static unsigned getDstDataType(const MachineInstr &MI);
  static unsigned getSrcDataType(const MCInst *MI);

  // Conversions by what they do.
  static bool isIntCVTInstr(const MachineInstr &MI);
  /// Whether a conversion can clamp to the range of \p Dst.
  static bool isSatAvail(KGPU_DATA_TYPE Src, KGPU_DATA_TYPE Dst);

  // Moves by opcode. A0 and A1 are the address registers.
  static bool isMOVA0Instr(InstrKind K) {
    return K.is(KGPU::IMOVAr, KGPU::IMOVArii);
  }
  static bool isMOVA1Instr(InstrKind K) {
    return K.is(KGPU::IMOVA1i, KGPU::IMOVA1r);
  }
  /// Copies the value of one lane into a uniform register.
  static bool isMOVSInstr(InstrKind K) {
    return isSubgourpBroadcastInstr(K) ||
           K.is(KGPU::FMOVSri, KGPU::HFMOVSri, KGPU::HIMOVSri, KGPU::IMOVSri);
  }
  /// Copies the value of the lane whose number a register has.
  static bool isSubgourpBroadcastInstr(InstrKind K) {
    return K.is(KGPU::FMOVSra, KGPU::HFMOVSra, KGPU::HIMOVSra, KGPU::IMOVSra);
  }
  static bool isF2hpdInstr(InstrKind K) {
    return K.is(KGPU::F2HPDi, KGPU::F2HPDr);
  }
  static bool isMulticopyInstr(InstrKind K) {
    return K.is(KGPU::MULTICOPY2ar, KGPU::MULTICOPY2rr, KGPU::MULTICOPY3ar,
                KGPU::MULTICOPY3rr, KGPU::MULTICOPY4ar, KGPU::MULTICOPY4rr);
  }
  /// Copies one virtual general register into another.
  static bool isVRegMoveInstr(const MachineInstr &MI);

  // Moves of several registers.
  /// The move of a single register that \p MI does several times.
  static unsigned getScalarOpcode(const MachineInstr &MI);
  static void getDstRegs(SmallVectorImpl<unsigned> &Regs,
                         const MachineInstr &MI);
  static void getSrcRegs(SmallVectorImpl<unsigned> &Regs,
                         const MachineInstr &MI);
};

/// Builds moves in front of \p I.
struct MOVCVTInstrBuilder {
  /// \p Opcode 0 chooses the float move of the destination's width.
  static MachineInstr *buildMove(MachineBasicBlock &MBB,
                                 MachineBasicBlock::iterator I, Register Dst,
                                 const MachineOperand &Src,
                                 unsigned Opcode = 0);
  /// Moves 16 bits of any kind from a half register to a full one, or back.
  static MachineInstr *buildHalfMove(MachineBasicBlock &MBB,
                                     MachineBasicBlock::iterator I,
                                     Register Dst, Register Src);
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_CLASSES_MOVCVTINSTRINFO_H
