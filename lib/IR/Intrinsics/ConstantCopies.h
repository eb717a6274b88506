//===- ConstantCopies.h - Operands of copies to constant memory -*- C++ -*-===//
//
// A sub-group can overwrite rows of the data of an argument in constant memory:
// llvm.kgpu.ldck copies them from a buffer, llvm.kgpu.ldibk from an image.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_INTRINSICS_CONSTANTCOPIES_H
#define KCLC_IR_INTRINSICS_CONSTANTCOPIES_H

#include "llvm/ADT/Optional.h"

namespace llvm {
class Instruction;

namespace KGPU {

/// The indexes of the operands that specify the overwritten rows.
struct CopiedRows {
  unsigned Data; ///< The address of row 0.
  unsigned First, Count;

  /// Returns None if \p I isn't such a copy.
  static Optional<CopiedRows> of(const Instruction &I);
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_INTRINSICS_CONSTANTCOPIES_H
