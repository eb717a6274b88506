//===- BiasedBases.h - Base addresses below kernel buffers ------*- C++ -*-===//
//
// The offset of a 64-bit access is unsigned. But a pointer argument may point
// into the middle of a buffer, so that kernels may also use negative offsets.
// Those accesses add 1 GB to their offset, and use a base address that is 1 GB
// lower:
//
//   p[i]   ->   *((p - 1 GB) + zext(i * size + 1 GB))
//
// The preamble can keep that base in constant registers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_BIASEDBASES_H
#define KCLC_IR_METADATA_BIASEDBASES_H

#include "llvm/IR/IRBuilder.h"

namespace llvm {
class Argument;
class GlobalVariable;

namespace KGPU {

/// The most negative offset, in bytes. The rest of the unsigned 32-bit range
/// remains for positive offsets.
constexpr int64_t MaxNegativeOffset = int64_t(1) << 30;

/// Emits the base address for accesses to \p Buffer, as an integer.
Value *createBiasedBase(Value &Buffer, IRBuilderBase &B);
/// Returns the argument if \p V is its biased base, or null.
const Argument *getBiasedBuffer(const Value &V);

/// Records the constant registers that contain the biased base of \p Buffer.
void setBiasedBaseRegisters(const Argument &Buffer,
                            ArrayRef<GlobalVariable *> Words);
/// Returns these registers, or an empty list.
SmallVector<GlobalVariable *, 2> getBiasedBaseRegisters(const Argument &Buffer);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_BIASEDBASES_H
