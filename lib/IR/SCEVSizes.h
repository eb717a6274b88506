//===- SCEVSizes.h - How many numbers a sum is made of ----------*- C++ -*-===//
//
// Scalar evolution writes each number out with all that it was added up from.
// Who asks for thousands of long sums waits for minutes: the length of each is
// known before, from those of its operands.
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
  DenseMap<const Value *, uint64_t> Counts; ///< 1 for all others

  uint64_t get(const Value *V) const;

public:
  /// The addends of \p I with those of the sums in it. To be asked in the
  /// program's order, for each instruction.
  uint64_t count(const Instruction &I);
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_SCEVSIZES_H
