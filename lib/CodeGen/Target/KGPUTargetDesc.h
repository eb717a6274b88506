//===- KGPUTargetDesc.h - Opcodes, registers and their tables ---*- C++ -*-===//
//
// Declares the enumerators of opcodes (KGPU::FADDrr), registers (KGPU::R0_0,
// KGPU::P0_1) and register classes (KGPU::FullRCRegClassID), and access to
// their descriptions. Generic opcodes are in llvm::TargetOpcode.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_KGPUTARGETDESC_H
#define KCLC_CODEGEN_TARGET_KGPUTARGETDESC_H

#include "llvm/CodeGen/TargetOpcodes.h"
#include "llvm/MC/MCInstrDesc.h"
#include "llvm/MC/MCRegister.h"

namespace llvm {

class MCInstrInfo;
class MCRegisterInfo;
class MCSubtargetInfo;
class StringRef;
class Triple;

namespace KGPU {

enum : unsigned {
  LastGenericOpcode = TargetOpcode::GENERIC_OP_END,
#include "KGPUOpcodes.inc"
  NumOpcodes
};

/// The type of operands that may be a register or an immediate.
enum OperandType : uint8_t { OPERAND_REG_OR_IMM = MCOI::OPERAND_FIRST_TARGET };

} // namespace KGPU

/// Descriptors by opcode, including generic ones.
extern const MCInstrDesc KGPUInsts[];
extern const unsigned KGPUInstrNameIndices[];
extern const char KGPUInstrNameData[];

void initKGPUInstrTables(MCInstrInfo &Info);
void initKGPURegisterTables(MCRegisterInfo &Info);
MCSubtargetInfo *createKGPUMCSubtargetInfo(const Triple &TT, StringRef CPU,
                                           StringRef Features);

} // namespace llvm

#define GET_REGINFO_ENUM
#include "KGPU-register-info.inc"

namespace llvm::KGPU {

/// Aliases of the special registers, without their component.
enum : unsigned {
  HW_A0 = HW_A0_0,
  HW_A1 = HW_A1_0,
  HW_AL0 = HW_AL0_0,
  HW_FR = HW_FR0_0,
  HW_NULL0 = HW_NULL0_0,
  HW_NULL1 = HW_NULL1_0,
  HW_NULL2 = HW_NULL2_0,
  HW_NULL3 = HW_NULL3_0,
  HW_PC = HW_PC0_0,
  HW_R63 = HW_R63_0,
  HW_SP = HW_SP0_0,
  HW_TREG16 = HW_TREG16_0,
  HW_TREG32 = HW_TREG32_0,
  HW_WIID = HW_WIID0_0,
};

/// Returns a name such as "R5.Y", or "C5.y" for a constant register. Returns an
/// empty string for NoRegister.
StringRef getRegisterName(MCRegister Reg);

} // namespace llvm::KGPU

#endif // KCLC_CODEGEN_TARGET_KGPUTARGETDESC_H
