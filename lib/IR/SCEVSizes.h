//===- SCEVSizes.h - Estimate the size of SCEVs -----------------*- C++ -*-===//
//
// SCEV inlines the expressions of all operands into each expression, which may
// take minutes for thousands of long sums. This estimates the number of addends
// before they are built, from those of the operands.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_SCEVSIZES_H
#define KCLC_IR_SCEVSIZES_H

#include "llvm/ADT/DenseMap.h"

namespace llvm {
class Instruction;
class Value;

namespace KGPU {

class SCEVSizes {
  DenseMap<const Value *, uint64_t>
      Counts; ///< Values that aren't in the map have 1.

  uint64_t get(const Value *V) const;

public:
  /// Returns the number of addends of \p I. Has to be called for all
  /// instructions in program order.
  uint64_t count(const Instruction &I);
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_SCEVSIZES_H
