//===- OperandQueries.h - Operands, their types and widths ------*- C++ -*-===//
//
// Queries for the operands of machine instructions: their register classes,
// data types and widths, and which registers and modifiers the encoding
// permits.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_OPERANDQUERIES_H
#define KCLC_CODEGEN_TARGET_INSTR_OPERANDQUERIES_H

#include "CodeGen/Target/Instr/KGPUInstrInfoBase.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"

namespace llvm {

class MachineRegisterInfo;
class TargetRegisterClass;

/// Data types of instructions. Types with even values are in half registers.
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

/// The effect of a source's modifier on the value that is read.
struct SrcModifierRule {
  enum Meaning : uint8_t {
    Nothing,   ///< The bits may have another meaning for the instruction.
    Sign,      ///< Changes the sign of a float.
    Negation,  ///< Negates an integer.
    Complement ///< Inverts all bits.
  };
  Meaning Means = Nothing;
  /// The bits of Mod::srcModifiers that can be encoded.
  unsigned Allowed = Mod::None;
};

/// Inherited by KGPUInstrInfo.
struct KGPUOperandQueries {
  static unsigned getNumDefsInTD(InstrKind K) {
    return K.getDesc().getNumDefs();
  }
  /// Returns the index that operand \p OpNo would have if instructions without
  /// a definition had one, too.
  static unsigned getISAPosn(const MachineInstr &MI, unsigned OpNo) {
    return getNumDefsInTD(MI) ? OpNo : OpNo + 1;
  }
  static bool canHaveModifier(const MachineInstr &MI, unsigned OpNo);

  // Register classes. For a physical register, they return the class of all
  // registers in its file.
  static const TargetRegisterClass *getRegClass(const MachineRegisterInfo &MRI,
                                                Register Reg);
  static const TargetRegisterClass *getRegClass(const MachineInstr &MI,
                                                Register Reg);
  static const TargetRegisterClass *getRegClass(const MachineBasicBlock &MBB,
                                                Register Reg);

  // Predicates on register classes. \p W is a MachineRegisterInfo, MachineInstr
  // or MachineBasicBlock.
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
  /// Whether operand \p OpNo is a general register and not the last operand.
  static bool isGPROpd(const MachineInstr &MI, unsigned OpNo);

  // Types and widths.
  static unsigned getKGPUDataType(const MachineInstr &MI);
  static bool isHalfSrcInstr(const MachineInstr &MI, unsigned Src);
  static bool isHalfDstInstr(const MachineInstr &MI);
  static void hasFullAndHalfSrc(const MachineInstr &MI, bool &HasFull,
                                bool &HasHalf);

  // Restrictions of the encoding.
  /// Whether ALIAS can provide operands in \p MF. Some chips ignore it between
  /// a move to the address register and its last use, and no pass keeps it out
  /// of there.
  static bool supportsAliases(const MachineFunction &MF);
  /// Whether source operand \p OpNo may be a constant register.
  static bool isOpdConstAllowed(const MachineInstr &MI, unsigned OpNo);
  static SrcModifierRule getSrcModifierRule(InstrKind K, unsigned Src);
  /// True only if Mod::DestConvert can convert the result of \p MI between half
  /// and full registers.
  static bool isDstConvertAllowed(const MachineInstr &MI);
  /// Whether the scalar ALU can execute \p MI, once for the whole wave: all its
  /// registers are uniform or constant. With \p AnyOperands, only checks the
  /// opcode.
  static bool isScalarALUInstr(const MachineInstr &MI, bool AnyOperands);
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_OPERANDQUERIES_H
