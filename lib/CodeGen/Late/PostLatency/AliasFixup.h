//===- AliasFixup.h - Encode register tuples by aliases ---------*- C++ -*-===//
//
// Texture and memory instructions have vectors as operands, but encode only the
// first register of each: the others have to be the following general or
// uniform registers. If an operand contains other registers, constant registers
// or literals, this file inserts alias instructions. Each makes a register
// number represent another register, a constant register or a literal, only for
// the next instruction that isn't an alias:
//
//   sam r0.x, (r2.x, c5.y)   =>   alias r2.y, c5.y
//                                 sam r0.x, (r2.x, r2.y)
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_LATE_POSTLATENCY_ALIASFIXUP_H
#define KCLC_CODEGEN_LATE_POSTLATENCY_ALIASFIXUP_H

namespace llvm {
class MachineInstr;

namespace KGPU {
/// Inserts the aliases that the sources of \p MI need before it. Does nothing
/// if \p MI has both full and half sources.
void fixupAlias(MachineInstr &MI);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_LATE_POSTLATENCY_ALIASFIXUP_H
