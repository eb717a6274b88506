//===- HardwareOpcodes.h - Opcodes in machine instructions ------*- C++ -*-===//
//
// An opcode can cover several types, widths and operand formats of an
// operation. Not all are here; tables/opcodes.txt has the others, too.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FORMATS_HARDWAREOPCODES_H
#define KCLC_FORMATS_HARDWAREOPCODES_H

#include <cstdint>

namespace llvm {

enum FLOW_OPCODE : uint8_t {
  FLOW_NOP = 0,
  FLOW_BR = 1, ///< All branches on predicates.
  FLOW_JUMP = 2,
  FLOW_KILL = 5,
  FLOW_END = 6,
  FLOW_BKT = 16,
  FLOW_STKS = 17,
  FLOW_STKR = 18,
  FLOW_GETONE = 21,
  FLOW_DBG = 22,
  FLOW_SHPS = 23, ///< Start of the preamble.
  FLOW_SHPE = 24, ///< End of the preamble.
  FLOW_PREEMPTION_OFF = 27,
  FLOW_PREEMPTION_ON = 28,
  FLOW_PREDT = 29,
  FLOW_PREDF = 30,
  FLOW_PREDE = 31
};

enum MOV_OPCODE : uint8_t {
  MOV_MOV = 0,
  MOV_SWZ = 2, ///< Between several independent registers.
  MOV_MOVMSK = 3
};

enum ALU2_OPCODE : uint8_t {
  ALU2_FADD = 0,
  ALU2_FMIN = 1,
  ALU2_FMAX = 2,
  ALU2_FMUL = 3,
  ALU2_FCMP = 5,
  ALU2_FCMPV = 7,
  ALU2_FFLOOR = 9,
  ALU2_FCEIL = 10,
  ALU2_FRNDNE = 11,
  ALU2_FRNDAZ = 12,
  ALU2_FTRUNC = 13, ///< The last floating-point operation.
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
  ALU3_FMAD32DIV2 = 23,
  ALU3_SHRM = 24,
  ALU3_SHLM = 25,
  ALU3_SHRG = 26,
  ALU3_SHLG = 27,
  ALU3_ANDG = 28,
  ALU3_DPACC = 29
};

enum EFU_OPCODE : uint8_t {
  EFU_RSQH = 9, ///< The first half-precision operation.
  EFU_EXP2H = 11
};

enum TEX_OPCODE : uint8_t {
  TEX_ISAM = 0, ///< Integer coordinates.
  TEX_ISAML = 1,
  TEX_ISAMM = 2,
  TEX_SAM = 3,
  TEX_SAMB = 4,
  TEX_SAML = 5,
  TEX_SAMGQ = 6,
  TEX_CONV = 8,
  TEX_CONVMS = 9,
  TEX_GETSIZE = 10,
  TEX_GETBUF = 11,
  TEX_GETPOS = 12,
  TEX_GETINFO = 13,
  TEX_DSX = 14,
  TEX_DSY = 15,
  TEX_GATHER4R = 16,
  TEX_GATHER4A = 19,
  TEX_SAMGP = 20,
  TEX_DSXPP = 24,
  TEX_DSYPP = 25,
  TEX_RGETPOS = 26,
  TEX_RGETINFO = 27,
  TEX_RBI = 29, ///< Also IMG_BINDLESS.
  TEX_IMG = 30, ///< Image processing.
  TEX_SHUFFLE = 31
};

/// The operation of TEX_IMG.
enum IMG_MODE : uint8_t {
  IMG_HOF = 0, ///< Also minimum and maximum of texels.
  IMG_PCMN = 1,
  IMG_SAD = 2,
  IMG_SSD = 3,
  IMG_CONV = 4,
  IMG_MM = 5,
  IMG_MACRO_SAD = 6,
  IMG_MACRO_SSD = 7,
  IMG_PACK4_SAD = 8,
  IMG_PACK4_SSD = 9
};

enum LDST_OPCODE : uint8_t {
  LDST_LDG = 0,
  LDST_LDL = 1,
  LDST_LDP = 2,
  LDST_STG = 3,
  LDST_STL = 4,
  LDST_STP = 5,
  LDST_LDIB = 6,
  LDST_G2L = 7, ///< From global to local memory.
  LDST_L2G = 8,
  LDST_LDLW = 10,
  LDST_STLW = 11,
  LDST_LDGEN = 12,
  LDST_STGEN = 13,
  LDST_RAY_INT = 14,
  LDST_ATOMIC_FIRST = 16,
  LDST_ATOMIC_LAST = 26,
  LDST_LDGB = 27,
  LDST_STC = 28,
  LDST_STIB = 29,
  LDST_LDC = 30,
  LDST_LDLV = 31,
  LDST_PIPR = 32,
  LDST_PIPC = 33,
  LDST_EMIT = 34,
  LDST_GETSPID = 36,
  LDST_GETWID = 37,
};

} // namespace llvm

#endif // KCLC_FORMATS_HARDWAREOPCODES_H
