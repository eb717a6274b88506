//===- InlineAssembly.h - Queries for INLINEASM instructions ----*- C++ -*-===//
//
// The operands of INLINEASM are those of LLVM: the text, flags, and for each
// constraint an immediate with the number of its registers, then the registers.
// A metadata operand at the end has the source locations of the text.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INLINEASSEMBLY_H
#define KCLC_CODEGEN_TARGET_INLINEASSEMBLY_H

#include "llvm/CodeGen/Register.h"
#include "llvm/Support/SourceMgr.h"

namespace llvm {
class MachineInstr;
class MachineOperand;

namespace KGPU {

/// The flag of assembly that invalidates the instruction cache. It has the bit
/// of InlineAsm::Extra_AsmDialect, since there is only one dialect.
constexpr unsigned Asm_InvalidatesCache = 4;
bool invalidatesCache(const MachineInstr &MI);

/// Whether the text contains all NOPs and waits that it needs, also for the
/// instructions before and after it.
bool hasManualWaits(const MachineInstr &MI);
/// The null register by which selection marks such assembly, as an input.
Register getManualWaitsMarker();

/// The registers of one constraint.
struct AsmOperand {
  Register First;
  unsigned Count = 0;
};

/// Returns the registers of operand $\p Number of the text. Their count is 0 if
/// there is no such operand.
AsmOperand getAsmOperand(const MachineInstr &MI, unsigned Number);

/// Reports an error in statement \p Part of the text, counted from 0. A
/// semicolon or the end of a line separates statements.
void reportInAssembly(const MachineInstr &MI, const Twine &Message,
                      unsigned Part = 0,
                      SourceMgr::DiagKind Kind = SourceMgr::DK_Error);

/// Whether \p Use is an operand of inline assembly whose constraint requires a
/// constant register.
bool requiresConstantReg(const MachineOperand &Use);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INLINEASSEMBLY_H
