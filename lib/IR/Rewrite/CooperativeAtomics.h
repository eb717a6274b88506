//===- CooperativeAtomics.h - One atomic for a whole wave -------*- C++ -*-===//
//
// When all lanes of a wave count up or down at one address, one of them adds
// for all. Every lane then finds its own result: the old value and the number
// of active lanes below it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_COOPERATIVEATOMICS_H
#define KCLC_IR_REWRITE_COOPERATIVEATOMICS_H

namespace llvm {
class Instruction;

namespace KGPU {

/// Replaces \p Atomic, an `atomicrmw` or a call of a buffer atomic, which adds
/// or subtracts 1 at an address that is the same in all lanes. \p WaveSize is
/// at most 128.
void insertCooperativeAtomicIncDecUniform(Instruction &Atomic, bool IsIncrement,
                                          unsigned WaveSize);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_COOPERATIVEATOMICS_H
