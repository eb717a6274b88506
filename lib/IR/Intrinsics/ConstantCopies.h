//===- ConstantCopies.h - Constants that sub-groups copy --------*- C++ -*-===//
//
// A sub-group can replace rows of the data behind an argument in constant
// memory: llvm.kgpu.ldck copies them from a buffer, llvm.kgpu.ldibk from an
// image.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_INTRINSICS_CONSTANTCOPIES_H
#define KCLC_IR_INTRINSICS_CONSTANTCOPIES_H

#include "llvm/ADT/Optional.h"

namespace llvm {
class Instruction;

namespace KGPU {

/// The numbers of the operands that say which rows such a copy writes.
struct CopiedRows {
  unsigned Data; ///< where row 0 is
  unsigned First, Count;

  /// None for all other instructions.
  static Optional<CopiedRows> of(const Instruction &I);
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_INTRINSICS_CONSTANTCOPIES_H
