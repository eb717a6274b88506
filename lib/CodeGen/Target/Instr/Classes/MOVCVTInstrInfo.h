//===- MOVCVTInstrInfo.h - Moves and conversions ----------------*- C++ -*-===//
//
// Queries for moves and type conversions, and functions that insert moves. A
// conversion has an immediate operand that encodes its source and destination
// types.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_CLASSES_MOVCVTINSTRINFO_H
#define KCLC_CODEGEN_TARGET_INSTR_CLASSES_MOVCVTINSTRINFO_H

#include "CodeGen/Target/Instr/OperandQueries.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/ValueTypes.h"

namespace llvm {

class MCInst;

struct MOVCVTInstrInfo {
  static bool isCVTInstr(InstrKind K) { return K.has(KGPU::MOV::Convert); }
  /// Returns the immediate that encodes both data types of a conversion.
  static constexpr unsigned getCVTTypes(KGPU_DATA_TYPE Src,
                                        KGPU_DATA_TYPE Dst) {
    return Src << 8 | Dst;
  }
  static int64_t getCVTTypeOpd(const MachineInstr &MI) {
    return MI.getOperand(MI.getNumExplicitOperands() - 2).getImm();
  }
  // These return KGPU_DT_INVALID for instructions of other classes.
  static unsigned getSrcDataType(const MachineInstr &MI);
  static unsigned getDstDataType(const MachineInstr &MI);
  static unsigned getSrcDataType(const MCInst *MI);

  // Conversions.
  static bool isIntCVTInstr(const MachineInstr &MI);
  /// Whether conversions from \p Src to \p Dst can saturate.
  static bool isSatAvail(KGPU_DATA_TYPE Src, KGPU_DATA_TYPE Dst);

  // Moves by opcode. A0 and A1 are the address registers.
  static bool isMOVA0Instr(InstrKind K) {
    return K.is(KGPU::IMOVAr, KGPU::IMOVArii);
  }
  static bool isMOVA1Instr(InstrKind K) {
    return K.is(KGPU::IMOVA1i, KGPU::IMOVA1r);
  }
  /// Whether the instruction copies the value of one lane to a uniform
  /// register.
  static bool isMOVSInstr(InstrKind K) {
    return isSubgourpBroadcastInstr(K) ||
           K.is(KGPU::FMOVSri, KGPU::HFMOVSri, KGPU::HIMOVSri, KGPU::IMOVSri);
  }
  /// Whether it does that with the index of the lane in the address register.
  /// Otherwise the index is an immediate.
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
  /// Whether \p MI copies a virtual general register to another one.
  static bool isVRegMoveInstr(const MachineInstr &MI);

  // Moves of several registers.
  /// If \p MI moves several registers, returns the opcode that moves one of
  /// them. Otherwise returns the opcode of \p MI.
  static unsigned getScalarOpcode(const MachineInstr &MI);
  static void getDstRegs(SmallVectorImpl<unsigned> &Regs,
                         const MachineInstr &MI);
  static void getSrcRegs(SmallVectorImpl<unsigned> &Regs,
                         const MachineInstr &MI);
};

/// Inserts moves before \p I.
struct MOVCVTInstrBuilder {
  /// If \p Opcode is 0, inserts a float move of the destination's width.
  static MachineInstr *buildMove(MachineBasicBlock &MBB,
                                 MachineBasicBlock::iterator I, Register Dst,
                                 const MachineOperand &Src,
                                 unsigned Opcode = 0);
  /// Copies a half register to the low bits of a full one, with zero extension,
  /// or such bits back to a half register.
  static MachineInstr *buildHalfMove(MachineBasicBlock &MBB,
                                     MachineBasicBlock::iterator I,
                                     Register Dst, Register Src);
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_CLASSES_MOVCVTINSTRINFO_H
