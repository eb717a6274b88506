//===- OperandQueries.h - Operands, their types and widths ------*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_OPERANDQUERIES_H
#define KCLC_CODEGEN_TARGET_INSTR_OPERANDQUERIES_H

#include "CodeGen/Target/Instr/KGPUInstrInfoBase.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"

namespace llvm {

class MachineRegisterInfo;
class TargetRegisterClass;

/// Data types of instructions. The even ones live in half registers.
enum KGPU_DATA_TYPE : uint8_t {
  KGPU_DT_F16,
  KGPU_DT_F32,
  KGPU_DT_U16,
  KGPU_DT_U32,
  KGPU_DT_S16,
  KGPU_DT_S32,
  KGPU_DT_S8_16, ///< a byte in a half register
  KGPU_DT_S8_32,
  KGPU_DT_INVALID = 9
};

struct CVTInstTypeOpd {
  static StringRef getDataTypeAsmStr(unsigned DataType);
};

/// What a source's modifier can do to the value that it reads.
struct SrcModifierRule {
  enum Meaning : uint8_t {
    Nothing, ///< or something that is no change of the value
    Sign,    ///< of a float: Negate, Absolute and both
    Complement
  };
  Meaning Means = Nothing;
  /// The bits of Mod::srcModifiers that the encoding has.
  unsigned Allowed = Mod::None;
};

/// Part of KGPUInstrInfo.
struct KGPUOperandQueries {
  static unsigned getNumDefsInTD(InstrKind K) {
    return K.getDesc().getNumDefs();
  }
  /// The position of a machine operand, counted as if there were always one
  /// definition in front.
  static unsigned getISAPosn(const MachineInstr &MI, unsigned OpNo) {
    return getNumDefsInTD(MI) ? OpNo : OpNo + 1;
  }
  /// Whether the modifier word can have modifiers for the operand.
  static bool carriesModifier(const MachineInstr &MI, unsigned OpNo);

  // Register classes. That of a physical register is the smallest one.
  static const TargetRegisterClass *getRegClass(const MachineRegisterInfo &MRI,
                                                Register Reg);
  static const TargetRegisterClass *getRegClass(const MachineInstr &MI,
                                                Register Reg);
  static const TargetRegisterClass *getRegClass(const MachineBasicBlock &MBB,
                                                Register Reg);

  // What kind of register it is. Where may be any of the three above.
  template <class Where> static bool isConstReg(const Where &W, Register Reg) {
    return KGPURegisterInfo::isConstRegisterClass(getRegClass(W, Reg));
  }
  template <class Where>
  static bool isUniformReg(const Where &W, Register Reg) {
    return KGPURegisterInfo::isUGPRRegisterClass(getRegClass(W, Reg));
  }
  template <class Where>
  static bool isGeneralReg(const Where &W, Register Reg) {
    return KGPURegisterInfo::isTempRegisterClass(getRegClass(W, Reg));
  }
  template <class Where>
  static bool isPredicateReg(const Where &W, Register Reg) {
    return KGPURegisterInfo::isPredRegisterClass(getRegClass(W, Reg));
  }
  template <class Where> static bool isHalfReg(const Where &W, Register Reg) {
    return KGPURegisterInfo::isHalfPrecisionRegisterClass(getRegClass(W, Reg));
  }
  template <class Where> static bool isFullReg(const Where &W, Register Reg) {
    return KGPURegisterInfo::isFullPrecisionRegisterClass(getRegClass(W, Reg));
  }

  static bool isConstRegOpd(const MachineInstr &MI, const MachineOperand &MO);
  /// A general register in front of the modifier word.
  static bool isGPROpd(const MachineInstr &MI, unsigned OpNo);

  // Types and widths.
  static unsigned getKGPUDataType(const MachineInstr &MI);
  static bool isHalfSrcInstr(const MachineInstr &MI, unsigned Src);
  static bool isHalfDstInstr(const MachineInstr &MI);
  static void hasFullAndHalfSrc(const MachineInstr &MI, bool &HasFull,
                                bool &HasHalf);

  // What may stand where.
  static bool isOpdConstAllowed(const MachineInstr &MI, unsigned OpNo);
  static SrcModifierRule getSrcModifierRule(InstrKind K, unsigned Src);
  /// Whether the result may be written in the other width.
  static bool isDstConvertAllowed(const MachineInstr &MI);
  /// Runs once for the whole wave, as nothing it touches differs between
  /// lanes. With \p AnyOperands, whether it would on uniform registers.
  static bool isScalarALUInstr(const MachineInstr &MI, bool AnyOperands);
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_OPERANDQUERIES_H
