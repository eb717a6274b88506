//===- BalancingHint.h - Reads that either unit can do ----------*- C++ -*-===//
//
// The texture unit and the memory unit both read images that nobody writes. The
// lowering of images marks such reads; the balancing of units may change them.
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
  bool IsForced = false; ///< changed whatever the units have to do

  /// None for an instruction without a hint.
  static Optional<KGPUBalancingHint> get(const Instruction &I);
  void attachTo(Instruction &I) const;
  /// Whether any instruction has one.
  static bool isIn(const Module &M);
};

} // namespace llvm

#endif // KCLC_IR_METADATA_BALANCINGHINT_H
