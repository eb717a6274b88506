//===- BoundResources.h - What shaders read on every path -------*- C++ -*-===//
//
// A driver may leave a buffer out that the shader reads only under a condition.
// Loads of it must not run earlier, where nobody has asked for the condition.
// What the shader reads on every path is there.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_PREAMBLE_BOUNDRESOURCES_H
#define KCLC_CODEGEN_PREPARE_PREAMBLE_BOUNDRESOURCES_H

#include "llvm/ADT/DenseSet.h"

namespace llvm {
class Function;
class Instruction;
class Value;

namespace KGPU {

class BoundResources {
public:
  explicit BoundResources(Function &F);

  /// Whether the buffer that \p Access reads may be missing when the shader
  /// starts. True for all that read no buffer.
  bool mayBeUnbound(const Instruction &Access) const;

private:
  /// The base of a table with a number in it, or an address.
  using Location = std::pair<int, const Value *>;
  static Location getLocation(const Instruction &Access);

  DenseSet<Location> Bound;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREAMBLE_BOUNDRESOURCES_H
