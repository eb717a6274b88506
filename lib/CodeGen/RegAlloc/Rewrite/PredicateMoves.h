//===- PredicateMoves.h - Lower copies and spills of predicates -*- C++ -*-===//
//
// No move or store can read a predicate register. So a copy or spill usually
// becomes a branch that sets a bit in another register, and a reload tests the
// bit:
//
//   spill p0.x        =>       and hr5.x, hr5.x, ~1
//                              br !p0.x, next
//                              or hr5.x, hr5.x, 1
//                            next:
//   reload p0.y       =>       getbit p0.y, hr5.x, 0
//
// Up to 16 spilled predicates use the bits of one register, usually a half
// register, that is free in the whole function. Further predicates are spilled
// to private memory, and so are all if too few registers are free.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_REWRITE_PREDICATEMOVES_H
#define KCLC_CODEGEN_REGALLOC_REWRITE_PREDICATEMOVES_H

namespace llvm {
class MachineFunction;

namespace KGPU {
/// Replaces all copies, spills and reloads of predicates. Splits blocks.
void lowerPredicateMoves(MachineFunction &MF);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REWRITE_PREDICATEMOVES_H
