//===- InlineAssembly.h - Assembly in kernels as an instruction -*- C++ -*-===//
//
// It has LLVM's usual form: the text, flags, and for each constraint a word
// with the number of its registers, which follow. Behind them stand the places
// of the text in the source.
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

/// The flag for texts that invalidate the instruction cache. It takes the place
/// of LLVM's dialect, of which there is one.
constexpr unsigned Asm_InvalidatesCache = 4;
bool invalidatesCache(const MachineInstr &MI);

/// Whether the text has all idle cycles and waits that it needs, before it and
/// behind it. Selection says so by a null register of its own among the inputs.
bool hasOwnLatencyFill(const MachineInstr &MI);
Register getMarkOfLatencyFill();

/// The registers of one constraint.
struct AsmOperand {
  Register First;
  unsigned Count = 0;
};

/// Those of the constraint that the text calls \p Number; none if it has none.
AsmOperand getAsmOperand(const MachineInstr &MI, unsigned Number);

/// Reports a mistake in a part of the text, as AssemblyPlaces.h counts them.
void reportInAssembly(const MachineInstr &MI, const Twine &Message,
                      unsigned Part = 0,
                      SourceMgr::DiagKind Kind = SourceMgr::DK_Error);

/// Whether \p Use is an operand of assembly that asks for a constant register.
bool wantsConstant(const MachineOperand &Use);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INLINEASSEMBLY_H
