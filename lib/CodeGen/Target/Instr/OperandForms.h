//===- OperandForms.h - The same operation on other operands ----*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_OPERANDFORMS_H
#define KCLC_CODEGEN_TARGET_INSTR_OPERANDFORMS_H

namespace llvm {
class MachineInstr;

namespace KGPU {

/// The opcode of \p MI with the source \p Src in another form, which is a
/// letter of its name: r is a register, i an immediate, a a register behind the
/// address register. 0 if the hardware has none.
unsigned getVariantOpcode(const MachineInstr &MI, unsigned Src, char Form);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_OPERANDFORMS_H
