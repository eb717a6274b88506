//===- AliasFixup.h - Encode vector sources by aliases ----------*- C++ -*-===//
//
// The encoding of a vector source of a texture or memory instruction only has
// its first register, and the others have to be consecutive general registers.
// An alias instruction redefines a register number for the next instruction, as
// another register, a constant register or a literal. So other vectors get
// aliases:
//
//   (r2.x, c5.y)   =>   alias r2.y = c5.y;   (r2.x, r2.y)
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_LATE_POSTLATENCY_ALIASFIXUP_H
#define KCLC_CODEGEN_LATE_POSTLATENCY_ALIASFIXUP_H

namespace llvm {
class MachineInstr;

namespace KGPU {
/// Inserts the aliases that the sources of \p MI need before it.
void fixupAlias(MachineInstr &MI);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_LATE_POSTLATENCY_ALIASFIXUP_H
