//===- ExtendedUses.h - Implicit uses of relative addressing ----*- C++ -*-===//
//
// An instruction with relative addressing may access any register of an array,
// but only names the first one. A marker after the instruction keeps the other
// registers of the array live:
//
//   $a0 = ...
//   %7 = HIMOVra %1, $a0, ...
//   EXTENDREGUSE4 %1, %2, %3, %4, 1
//
// When the registers of the array are spilled or split, or have become physical
// registers, that is not enough. Then the functions below replace the markers
// with implicit operands of the instruction.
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

/// Replaces the markers of \p Vector with implicit uses of all its members by
/// the instructions that access it, so that reloads are inserted before these.
/// Positions without a member are invalid registers. \p Intervals may be null.
void replaceExtendedUses(ArrayRef<Register> Vector, MachineRegisterInfo &MRI,
                         LiveIntervals *Intervals);

/// Replaces a marker of physical registers with implicit uses of the
/// instruction before it that accesses them. Otherwise later passes could move
/// spill code there that overwrites them.
void replaceExtendedUse(MachineInstr &Marker);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_EXTENDEDUSES_H
