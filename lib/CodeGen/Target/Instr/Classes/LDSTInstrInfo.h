//===- LDSTInstrInfo.h - Loads, stores, atomics and images ------*- C++ -*-===//
//
// Queries for the instruction class LDST: loads, stores and atomic operations
// on memory, buffers and images, and other instructions of the memory unit,
// such as shuffles. They identify kinds of instructions and find their
// operands.
//
// The last operands of these instructions are the number of components that are
// loaded or stored, unless it is fixed, in bindless accesses the base and the
// mode of the resource, and the modifier word.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_CLASSES_LDSTINSTRINFO_H
#define KCLC_CODEGEN_TARGET_INSTR_CLASSES_LDSTINSTRINFO_H

#include "CodeGen/Target/Instr/KGPUInstrInfoBase.h"

namespace llvm {

struct LDSTInstrInfo {
  // Operands.
  static unsigned getNumBindlessOps(InstrKind K) {
    return K.has(KGPU::LDST::Bindless) ? 2 : 0;
  }
  /// The number of components that are loaded or stored. Each has the width of
  /// the instruction's data type.
  static unsigned getDataLength(const MachineInstr &MI);
  static void setDataLength(MachineInstr &MI, unsigned Length);
  static unsigned getLengthMachOpdLoc(const MachineInstr &MI) {
    return MI.getNumExplicitOperands() - 2 - getNumBindlessOps(MI);
  }
  // Only for bindless accesses.
  static const MachineOperand &getSrc2Mode(const MachineInstr &MI) {
    return fromEnd(MI, 2);
  }
  static const MachineOperand &getBaseID(const MachineInstr &MI) {
    return fromEnd(MI, 3);
  }

  // Forms of addresses and data.
  static bool is64Bit(InstrKind K) { return K.has(KGPU::LDST::Addr64); }
  static bool isUniform(InstrKind K) { return K.has(KGPU::LDST::Uniform); }
  static bool isLDX(InstrKind K) {
    return K.has(KGPU::LDST::Load | KGPU::LDST::X);
  }
  static bool isSTX(InstrKind K) {
    return K.has(KGPU::LDST::Store | KGPU::LDST::X);
  }
  static bool isLDTHR(InstrKind K) {
    return K.has(KGPU::LDST::Load | KGPU::LDST::Thr);
  }
  static bool isLDTHRCCHE(InstrKind K) {
    return K.has(KGPU::LDST::Load | KGPU::LDST::ThrCache);
  }
  static bool isSTTHR(InstrKind K) {
    return K.has(KGPU::LDST::Store | KGPU::LDST::Thr);
  }

  /// Returns the opcode that loads several registers instead of one, or 0 if
  /// there is none.
  static unsigned getVectorBasicLoadOpcode(unsigned Opcode) {
    return KGPU::mapOpcode(Opcode, KGPU::OpcodeMap::VectorLoad);
  }

  // Images and buffers. UAVs (unordered access views) are resources that can be
  // written.
  static bool isLDIB(InstrKind K) {
    return K.getClass() == KIC_LDST && K.getISAOpcode() == 6;
  }
  static bool isSTIB(InstrKind K) {
    return K.getClass() == KIC_LDST && K.getISAOpcode() == 29 &&
           !K.has(KGPU::LDST::Constant);
  }
  static bool isSTGB(InstrKind K) {
    return K.getClass() == KIC_LDST && K.getISAOpcode() == 28 &&
           !K.has(KGPU::LDST::Constant);
  }
  static bool isBufferAtomic(InstrKind K) {
    return K.has(KGPU::LDST::Atomic | KGPU::LDST::Bounds);
  }
  static bool isUAV(InstrKind K);
  static bool isTypedUAV(const MachineInstr &MI);
  static bool isLdibStibWithImmOffset(InstrKind K) {
    return K.isIn(KGPU::Family::ImageWithOffset);
  }
  /// Returns the index of the offset operand. \p Opcode must be one of
  /// isLdibStibWithImmOffset().
  static int getImmOffsetOperandIndex(unsigned Opcode);
  static bool isLdibBlkL(InstrKind K) {
    return K.is(KGPU::FLDIB_BLK_L, KGPU::HFLDIB_BLK_L);
  }
  static bool isLdibBlkC(InstrKind K) {
    return K.is(KGPU::FLDIB_BLK_C, KGPU::HFLDIB_BLK_C);
  }
  static bool isStibBlk(InstrKind K) {
    return K.is(KGPU::FSTIB_BLK, KGPU::HFSTIB_BLK);
  }
  static bool isLdlBlk(InstrKind K) {
    return K.is(KGPU::FLDL_BLK, KGPU::HFLDL_BLK);
  }
  static bool isLDIBK(InstrKind K) {
    return K.isIn(KGPU::Family::ImageBlockLoadToRegs);
  }

  // Other instructions.
  static bool isAtomic64(InstrKind K) { return K.isIn(KGPU::Family::Atomic64); }
  static bool isAtomicRangeIncDec(InstrKind K) {
    return K.isIn(KGPU::Family::AtomicRangeIncDec);
  }
  static bool isSHFL(InstrKind K) { return K.isIn(KGPU::Family::Shuffle); }
  static bool isPipe(InstrKind K) {
    return K.is(KGPU::PIPCr, KGPU::PIPCw, KGPU::PIPRr, KGPU::PIPRw);
  }
  static bool isGetFiberID(InstrKind K) {
    return K.is(KGPU::GETFIBERID, KGPU::GETFIBERID16);
  }
  static bool isRTUInstruction(InstrKind K) { return K.has(KGPU::LDST::Ray); }
  static bool isTTUInstruction(InstrKind K) {
    return K.has(KGPU::LDST::Traversal);
  }

  /// Whether the hardware may sign-extend the offset of \p K: constant loads,
  /// and image loads, stores and atomics.
  static bool isLDSTSignExtendCand(InstrKind K);

private:
  static const MachineOperand &fromEnd(const MachineInstr &MI, unsigned N) {
    return MI.getOperand(MI.getNumExplicitOperands() - N);
  }
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_CLASSES_LDSTINSTRINFO_H
