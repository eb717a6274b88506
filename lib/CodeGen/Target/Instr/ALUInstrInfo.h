//===- ALUInstrInfo.h - Arithmetic with two and three sources ---*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_ALUINSTRINFO_H
#define KCLC_CODEGEN_TARGET_INSTR_ALUINSTRINFO_H

#include "CodeGen/Target/Instr/KGPUInstrInfoBase.h"

namespace llvm {

/// Hardware opcodes of the two classes, as far as queries name them. Each
/// stands for all widths and operand forms.
enum ALU2_OPCODE : uint8_t {
  ALU2_FADD = 0,
  ALU2_FMIN = 1,
  ALU2_FMAX = 2,
  ALU2_FMUL = 3,
  ALU2_FCMP = 5,
  ALU2_FCMPV = 7,
  ALU2_FTRUNC = 13, ///< the last floating-point operation
  ALU2_UADD = 16,
  ALU2_IADD = 17,
  ALU2_USUB = 18,
  ALU2_ISUB = 19,
  ALU2_UCMP = 20,
  ALU2_ICMP = 21,
  ALU2_UMIN = 22,
  ALU2_IMIN = 23,
  ALU2_UMAX = 24,
  ALU2_IMAX = 25,
  ALU2_IABSNEG = 26,
  ALU2_AND = 28,
  ALU2_OR = 29,
  ALU2_NOT = 30,
  ALU2_XOR = 31,
  ALU2_UCMPV = 33,
  ALU2_ICMPV = 34,
  ALU2_FMULMUL2 = 35,
  ALU2_FADDMUL2 = 36,
  ALU2_FMULDIV2 = 37,
  ALU2_FADDDIV2 = 38,
  ALU2_GETGPRBASE = 47,
  ALU2_UMUL = 48,
  ALU2_IMUL = 49,
  ALU2_UMULL = 50,
  ALU2_ISHL = 54,
  ALU2_ISHR = 55,
  ALU2_ASHR = 56,
  ALU2_BARY = 57
};
enum ALU3_OPCODE : uint8_t {
  ALU3_UMAD16 = 0,
  ALU3_UMADSH16 = 1,
  ALU3_IMAD16 = 2,
  ALU3_IMADSH16 = 3,
  ALU3_UMAD24 = 4,
  ALU3_IMAD24 = 5,
  ALU3_FMAD16 = 6,
  ALU3_FMAD32 = 7,
  ALU3_HBSELECT = 8,
  ALU3_BSELECT = 9,
  ALU3_HISELECT = 10,
  ALU3_ISELECT = 11,
  ALU3_HFSELECT = 12,
  ALU3_FSELECT = 13,
  ALU3_ISAD16 = 14,
  ALU3_ISAD32 = 15,
  ALU3_UMAD32 = 16,
  ALU3_MAD32F16 = 17,
  ALU3_FMAD16MUL2 = 20,
  ALU3_SHRM = 24,
  ALU3_SHLM = 25,
  ALU3_SHRG = 26,
  ALU3_SHLG = 27,
  ALU3_ANDG = 28,
  ALU3_DPACC = 29
};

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

/// Bits of the immediates that all instructions with two sources take. Those of
/// signed operations have their sign among them.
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
  /// Comparisons that give 0 or 1. The others, for vectors, give all ones.
  static bool isCmpsInstruction(InstrKind K) {
    return isCompareInstruction(K) && isISA(K, ALU2_FCMP, ALU2_UCMP, ALU2_ICMP);
  }
  static bool isMinMaxInstruction(InstrKind K) {
    return isISA(K, ALU2_FMIN, ALU2_FMAX, ALU2_UMIN, ALU2_IMIN, ALU2_UMAX,
                 ALU2_IMAX);
  }

  static bool hasSrcRelAddr(InstrKind K);
  static bool isRelativeAddrAllowed(unsigned ISAOpcode, unsigned Src);
  /// The mode that holds when \p Mode does not.
  static CMP_MODE flipCmpMode(CMP_MODE Mode);
  static bool uintImmFitsInISA(uint64_t Value) {
    return isUInt<AluImmBits>(Value);
  }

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
  /// Shift or mask, then merge with source 2. \p ShiftsOnly leaves out those
  /// that only mask. Looks into vector instructions.
  static bool isShiftMaskMergeInstr(const MachineInstr &MI, bool ShiftsOnly);
  static bool canSwapFirstTwoSrcs(InstrKind K) {
    return isMADInstruction(K) && !isMMAD32Instruction(K) &&
           K.getISAOpcode() != ALU3_UMADSH16 &&
           K.getISAOpcode() != ALU3_IMADSH16;
  }

  static bool hasSrcRelAddr(InstrKind K);
  static bool isRelativeAddrAllowed(unsigned ISAOpcode, unsigned Src,
                                    bool AnySrc);
  static bool isSrcModifierAllowed(ALU3_OPCODE Opcode, unsigned Src,
                                   Mod::srcModifiers Value);
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_ALUINSTRINFO_H
