//===- Atomic64.h - Expand 64-bit atomics -----------------------*- C++ -*-===//
//
// The GPU has 64-bit exchange and compare-exchange, and newer chips also
// minimum and maximum. Most other operations become a compare-exchange loop.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_ATOMIC64_H
#define KCLC_IR_REWRITE_ATOMIC64_H

namespace llvm {
class Instruction;

namespace KGPU {

/// Expands a 64-bit `atomicrmw`, `cmpxchg`, atomic load or store, or a call of
/// llvm.kgpu.atomic64.op.uav, unless the chip has it. Also supports a 32-bit
/// `atomicrmw nand`, which no chip has.
///
/// \p UseNativeMinMax allows minimum and maximum instructions. \p DoubleIndex
/// enables the workaround for buffers with element indexes on chips that need
/// it.
void expandAtomic64(Instruction &Atomic, bool DoubleIndex,
                    bool UseNativeMinMax);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_ATOMIC64_H
