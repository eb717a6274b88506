//===- SCEVSizes.h - Estimate the size of SCEVs -----------------*- C++ -*-===//
//
// Estimates the number of addends in the SCEV of an instruction before it is
// built, from the numbers for its operands. SCEV inlines the expressions of all
// operands into each expression, so that thousands of long sums may take
// minutes.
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
