//===- InstrPredicates.h - Predicates and dumps of instructions -*- C++ -*-===//
//
// Queries for instructions that depend on their operands, not only on the
// opcode. Also prints the modifiers of an instruction, as a comment in dumps of
// machine code.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_INSTRPREDICATES_H
#define KCLC_CODEGEN_TARGET_INSTR_INSTRPREDICATES_H

#include "CodeGen/Target/Instr/OpcodeQueries.h"
#include "llvm/CodeGen/MachineBasicBlock.h"

namespace llvm {
struct ProgramKind;

namespace KGPU {
namespace InstrInfo {

inline bool isPixelInterpolatorInstr(InstrKind K) {
  return K.is(IBARY, ICONST, ITEX, ITEXMUL);
}

/// Whether \p MI moves an immediate to a register.
bool isImmediateMove(const MachineInstr &MI);

/// Whether \p MI defines a predicate register.
bool isPredDef(const MachineInstr &MI);

/// Whether \p MI is a conversion between f16 and f32 whose source is a constant
/// register of a graphics program. These registers always have full precision,
/// and the hardware reads them in the precision of the result.
bool readsConstantInDstPrecision(const MachineInstr &MI,
                                 const ProgramKind &Program);

} // namespace InstrInfo

/// Prints the modifiers of \p MI, for the comment after it in dumps.
void printModifier(raw_ostream &OS, const MachineInstr &MI);

} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_INSTRPREDICATES_H
