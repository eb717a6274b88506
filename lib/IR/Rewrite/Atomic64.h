//===- Atomic64.h - 64-bit atomics that the GPU lacks -----------*- C++ -*-===//
//
// The GPU exchanges and compares 64 bits at once, and newer chips also find
// minima and maxima. Everything else becomes a loop that computes the new value
// and stores it if no other agent has changed memory meanwhile.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_ATOMIC64_H
#define KCLC_IR_REWRITE_ATOMIC64_H

namespace llvm {
class Instruction;

namespace KGPU {

/// Rewrites an `atomicrmw`, a `cmpxchg`, an atomic load or store or a call of
/// llvm.kgpu.atomic64.op.uav on 64 bits into what the current chip has; also
/// `atomicrmw nand` of 32 bits, for which none has an instruction.
///
/// \p UseNativeMinMax lets the chip find minima and maxima if it can.
/// \p DoubleIndex works round an erratum of buffers that are addressed by
/// element.
void expandAtomic64(Instruction &Atomic, bool DoubleIndex,
                    bool UseNativeMinMax);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_ATOMIC64_H
