//===- OperandForms.h - Opcodes for other forms of operands -----*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_OPERANDFORMS_H
#define KCLC_CODEGEN_TARGET_INSTR_OPERANDFORMS_H

namespace llvm {
class MachineInstr;

namespace KGPU {

/// Returns the opcode of the same operation with another form of source \p Src,
/// or 0 if there is none. The form is a letter in the opcode's name: 'r' is a
/// register, 'i' an immediate, and 'a' a register with relative addressing.
unsigned getVariantOpcode(const MachineInstr &MI, unsigned Src, char Form);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_OPERANDFORMS_H
