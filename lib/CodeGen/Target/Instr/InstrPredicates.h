//===- InstrPredicates.h - Shared tests of instructions ---------*- C++ -*-===//
//
// Predicates that single operands decide, and their place in dumps.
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

/// Writes a number that the program names.
bool isImmediateMove(const MachineInstr &MI);

/// Defines a predicate.
bool isPredDef(const MachineInstr &MI);

/// Whether \p MI reads a constant in the precision of its result: graphics
/// programs store them in full precision only.
bool readsConstantAsResult(const MachineInstr &MI, const ProgramKind &Program);

} // namespace InstrInfo

/// Writes the modifiers behind an instruction of a machine function dump.
void printModifier(raw_ostream &OS, const MachineInstr &MI);

} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_INSTRPREDICATES_H
