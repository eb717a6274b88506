//===- ExtendedUses.h - Readers of more registers than they name *- C++ -*-===//
//
// An instruction that finds a register by a number at run time names the first
// one of a vector only. A note behind it keeps the others alive:
//
//   $a0 = ...
//   %7 = HIMOVra %1, $a0, ...
//   EXTENDREGUSE4 %1, %2, %3, %4, 1
//
// That is enough as long as the vector keeps its place.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_EXTENDEDUSES_H
#define KCLC_CODEGEN_REGALLOC_EXTENDEDUSES_H

#include "llvm/CodeGen/Register.h"

namespace llvm {
class LiveIntervals;
class MachineInstr;
class MachineRegisterInfo;

namespace KGPU {

/// Turns the notes about the members of \p Vector into uses of the instructions
/// that they speak of: what is reloaded then comes before these. A place
/// without a member is empty. \p Intervals may be null.
void nameExtendedUses(ArrayRef<Register> Vector, MachineRegisterInfo &MRI,
                      LiveIntervals *Intervals);

/// Turns one note about physical registers into uses of the instruction that
/// picks one of them at run time: later passes may move spill code that
/// overwrites the others.
void nameExtendedUse(MachineInstr &Note);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_EXTENDEDUSES_H
