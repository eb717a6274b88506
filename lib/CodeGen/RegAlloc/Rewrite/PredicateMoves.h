//===- PredicateMoves.h - Copies and spills of predicates -------*- C++ -*-===//
//
// The only instruction that reads a predicate register is a branch. So a copy
// or a spill becomes a bit that a branch sets, and a reload takes it from
// there.
//
// Up to 16 spilled predicates live in the bits of one half register that the
// function has left over; the others go through private memory.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_REWRITE_PREDICATEMOVES_H
#define KCLC_CODEGEN_REGALLOC_REWRITE_PREDICATEMOVES_H

namespace llvm {
class MachineFunction;

namespace KGPU {
/// Replaces everything that moves predicates. Splits blocks.
void lowerPredicateMoves(MachineFunction &MF);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REWRITE_PREDICATEMOVES_H
