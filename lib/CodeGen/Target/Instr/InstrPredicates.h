//===- InstrPredicates.h - Shared tests of instructions ---------*- C++ -*-===//
//
// Predicates that look at whole blocks, or at the uses of a register.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_INSTRPREDICATES_H
#define KCLC_CODEGEN_TARGET_INSTR_INSTRPREDICATES_H

#include "CodeGen/Target/Instr/OpcodeQueries.h"
#include "llvm/CodeGen/MachineBasicBlock.h"

namespace llvm {
namespace KGPU {
namespace InstrInfo {

inline bool isPixelInterpolatorInstr(InstrKind K) {
  return K.is(IBARY, ICONST, ITEX, ITEXMUL);
}
inline bool isCSEOptimizableInstr(InstrKind K) { return K.is(ZEROINIT_HIREG); }

/// Defines a predicate.
bool isPredDef(const MachineInstr &MI);

/// \p A may be merged into \p B although both compute \p Reg.
bool isCSEOptimizableMBB(const MachineBasicBlock &A, const MachineBasicBlock &B,
                         const MachineRegisterInfo &MRI, Register Reg);

} // namespace InstrInfo

/// Writes the modifiers behind an instruction of a machine function dump.
void printModifier(raw_ostream &OS, const MachineInstr &MI);

} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_INSTRPREDICATES_H
