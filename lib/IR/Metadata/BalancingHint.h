//===- BalancingHint.h - Reads that either unit can execute -----*- C++ -*-===//
//
// Both the texture unit and the memory unit can read images that a shader
// doesn't write. Image lowering and drivers mark such reads, so that the pass
// that balances the load of the units can switch them to the other one.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_BALANCINGHINT_H
#define KCLC_IR_METADATA_BALANCINGHINT_H

#include "llvm/ADT/Optional.h"

namespace llvm {
class Instruction;
class Module;

struct KGPUBalancingHint {
  enum : unsigned { NoCandidate, Buffer = 1, Image = 2, ScreenTexture = 4 };

  unsigned Kind = NoCandidate;
  /// Switch it whatever the load, unless an unforced read of the same resource
  /// follows.
  bool IsForced = false;

  /// Returns None if \p I isn't marked.
  static Optional<KGPUBalancingHint> get(const Instruction &I);
  void attachTo(Instruction &I) const;
  /// Whether any instruction in \p M is marked.
  static bool isIn(const Module &M);
};

} // namespace llvm

#endif // KCLC_IR_METADATA_BALANCINGHINT_H
