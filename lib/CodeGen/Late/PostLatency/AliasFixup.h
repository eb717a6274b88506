//===- AliasFixup.h - Vectors of registers that do not lie in a row -------===//
//
// A vector source of a texture or memory instruction names the first of several
// general registers in a row. An alias instruction in front makes such a name
// stand for another register, a constant or a literal, for this one
// instruction.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_LATE_POSTLATENCY_ALIASFIXUP_H
#define KCLC_CODEGEN_LATE_POSTLATENCY_ALIASFIXUP_H

namespace llvm {
class MachineInstr;

namespace KGPU {
/// Gives \p MI the aliases that its sources need.
void fixupAlias(MachineInstr &MI);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_LATE_POSTLATENCY_ALIASFIXUP_H
