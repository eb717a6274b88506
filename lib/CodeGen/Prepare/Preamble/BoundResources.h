//===- BoundResources.h - What shaders read on every path -------*- C++ -*-===//
//
// A driver may leave a buffer out that the shader reads only under a condition.
// Loads of it must not run earlier, where nobody has asked for the condition.
// What the shader reads on every path is there.
//
// Tables of buffers know the size of each. Nobody knows how far one reaches
// behind a plain address: the condition may have asked for that.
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

/// Memory that nobody writes, in bytes from an address on.
struct ConstantBytes {
  const Value *Address;
  int64_t Begin, End;
};

/// What \p Access reads of such memory. None if it reads something else, or if
/// only the running shader knows how far from the address.
Optional<ConstantBytes> getConstantBytes(const Instruction &Access);

class BoundResources {
public:
  explicit BoundResources(Function &F);

  /// Whether what \p Access reads may be missing when the shader starts. True
  /// for all that read no buffer.
  bool mayBeUnbound(const Instruction &Access) const;
  /// Whether all of \p Bytes are there when the shader starts.
  bool areBound(const ConstantBytes &Bytes) const;

private:
  /// The base of a table with a number in it.
  using Location = std::pair<int, const Value *>;
  static Optional<Location> getLocation(const Instruction &Access);
  void add(const Instruction &Access);

  DenseSet<Location> Tables;
  /// Where the known bytes around each address begin and end.
  DenseMap<const Value *, std::pair<int64_t, int64_t>> Memory;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREAMBLE_BOUNDRESOURCES_H
