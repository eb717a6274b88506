//===- BoundResources.h - Find buffers that are always bound ----*- C++ -*-===//
//
// Finds buffers that can be read when the shader starts, so that their loads
// can be hoisted, in particular to the preamble. The driver may leave a buffer
// unbound if the shader only reads it under a condition: its loads must stay
// below that condition. But if the shader reads a buffer on every path, the
// driver must have bound it.
//
// If such a buffer is accessed by a descriptor, all of it can be read, since
// the hardware checks offsets against the size in the descriptor. If it is
// accessed by a plain address, only the bytes from the first to the last one
// that the shader reads on every path are known to exist. If the address is
// known to be the start of the buffer, this range is extended to that start,
// and its end is rounded up to a multiple of 16 bytes, as the size of every
// buffer is. Reads of other bytes may depend on a bounds check in the shader.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_PREAMBLE_BOUNDRESOURCES_H
#define KCLC_CODEGEN_PREPARE_PREAMBLE_BOUNDRESOURCES_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/ADT/Optional.h"

namespace llvm {
class Function;
class Instruction;
class Value;

namespace KGPU {

/// A range of read-only memory, as byte offsets from an address.
struct ConstantBytes {
  const Value *Address;
  int64_t Begin, End;
};

/// The range that \p Access reads. None if it reads other memory, or at an
/// offset that isn't constant.
Optional<ConstantBytes> getConstantBytes(const Instruction &Access);

class BoundResources {
public:
  explicit BoundResources(Function &F);

  /// Whether \p Access might fail at the start of the shader, since its buffer
  /// may be unbound, or its offset out of bounds. True for accesses that read
  /// no buffer.
  bool mayBeUnbound(const Instruction &Access) const;
  /// Whether all of \p Bytes can be read when the shader starts.
  bool areBound(const ConstantBytes &Bytes) const;

private:
  /// The base of a table of descriptors, and an index in it.
  using Location = std::pair<int, const Value *>;
  static Optional<Location> getLocation(const Instruction &Access);
  void add(const Instruction &Access);

  DenseSet<Location> Buffers;
  /// For each address, the range of offsets that can be read.
  DenseMap<const Value *, std::pair<int64_t, int64_t>> Memory;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREAMBLE_BOUNDRESOURCES_H
