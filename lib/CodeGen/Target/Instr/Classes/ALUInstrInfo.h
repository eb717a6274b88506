//===- ALUInstrInfo.h - ALU instructions with 2 and 3 sources ---*- C++ -*-===//
//
// Queries for the instruction classes ALU2 and ALU3, arithmetic with two and
// three sources: the type and width of the sources, kinds of instructions such
// as comparisons and multiply-adds, and which sources can be swapped or can use
// relative addressing.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_CLASSES_ALUINSTRINFO_H
#define KCLC_CODEGEN_TARGET_INSTR_CLASSES_ALUINSTRINFO_H

#include "CodeGen/Target/Instr/KGPUInstrInfoBase.h"
#include "Formats/HardwareOpcodes.h"

namespace llvm {

/// The mode operand of a comparison.
enum CMP_MODE : uint8_t {
  CMP_LT,
  CMP_LE,
  CMP_GT,
  CMP_GE,
  CMP_EQ,
  CMP_NE,
  CMP_REV
};

/// Returns the inverse of \p Mode, which is only exact without NaNs.
constexpr CMP_MODE getOppositeMode(CMP_MODE Mode) {
  switch (Mode) {
  case CMP_LT:
    return CMP_GE;
  case CMP_GE:
    return CMP_LT;
  case CMP_LE:
    return CMP_GT;
  case CMP_GT:
    return CMP_LE;
  case CMP_EQ:
    return CMP_NE;
  default:
    return CMP_EQ;
  }
}

/// Width of the immediates that all instructions with two sources can encode.
/// In signed operations this includes the sign.
constexpr unsigned AluImmBits = 10;

struct ALU2InstrInfo {
  static unsigned getSrcDataType(InstrKind K) {
    return K.get(KGPU::ALU2::Type);
  }
  static bool is16BitOperation(InstrKind K) {
    return getSrcDataType(K) % 2 == 0;
  }

  static bool isCompareInstruction(InstrKind K) {
    return K.has(KGPU::ALU2::Compare);
  }
  /// Whether \p K is a comparison that returns 1 if true. The other comparisons
  /// return all ones.
  static bool isCmpsInstruction(InstrKind K) {
    return isCompareInstruction(K) && isISA(K, ALU2_FCMP, ALU2_UCMP, ALU2_ICMP);
  }
  static bool isMinMaxInstruction(InstrKind K) {
    return isISA(K, ALU2_FMIN, ALU2_FMAX, ALU2_UMIN, ALU2_IMIN, ALU2_UMAX,
                 ALU2_IMAX);
  }
  static bool isLogicalInstruction(InstrKind K) {
    return isISA(K, ALU2_AND, ALU2_OR, ALU2_XOR);
  }

  static bool hasSrcRelAddr(InstrKind K);
  static bool isRelativeAddrAllowed(unsigned ISAOpcode, unsigned Src);

private:
  template <typename... Ops> static bool isISA(InstrKind K, Ops... Any) {
    return K.getClass() == KIC_ALU2 && ((K.getISAOpcode() == Any) || ...);
  }
};

struct ALU3InstrInfo {
  static unsigned getSrcDataType(InstrKind K) {
    return K.get(KGPU::ALU3::Type);
  }
  static bool is16BitOperation(InstrKind K) {
    return getSrcDataType(K) % 2 == 0;
  }

  static bool isMADInstruction(InstrKind K) { return K.has(KGPU::ALU3::Mad); }
  static bool isMMAD32Instruction(InstrKind K) {
    return K.has(KGPU::ALU3::Mmad);
  }
  /// Whether \p K shifts or masks source 0, and then merges the result with
  /// source 2.
  static bool isShiftMaskMergeInstr(InstrKind K) {
    return K.getClass() == KIC_ALU3 && K.getISAOpcode() >= ALU3_SHRM &&
           K.getISAOpcode() <= ALU3_ANDG;
  }
  /// The same for \p MI, or for the operation of a VECTORr. \p ShiftsOnly
  /// excludes instructions that only mask.
  static bool isShiftMaskMergeInstr(const MachineInstr &MI, bool ShiftsOnly);
  /// Whether sources 0 and 1 are commutable, together with their modifiers.
  static bool canSwapFirstTwoSrcs(const MachineInstr &MI);

  static bool hasSrcRelAddr(InstrKind K);
  static bool isRelativeAddrAllowed(unsigned ISAOpcode, unsigned Src,
                                    bool AnySrc);
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_CLASSES_ALUINSTRINFO_H
