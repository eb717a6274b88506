//===- ConstantFileLocation.h - Loads from constant registers ---*- C++ -*-===//
//
// Small constant data moves from memory to the constant file before instruction
// selection. The metadata "promote.to.buffer" of each load contains the new
// location, and selection emits a move instead.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_CONSTANTFILELOCATION_H
#define KCLC_IR_METADATA_CONSTANTFILELOCATION_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/Optional.h"

namespace llvm {
class Instruction;

namespace KGPU {

struct ConstantFileLocation {
  enum Kind : uint32_t {
    Scalar = 0,   ///< First is an index in units of the loaded scalar.
    Argument = 1, ///< First numbers the arguments of all kernels.
    Bounded = 2,  ///< As Scalar; out-of-bounds reads return 0.
    Indexed = 3,  ///< As Scalar; the index is always computed at run time.
  };

  uint32_t First;
  uint32_t Size; ///< Of the data, in scalars.
  Kind Where;

  /// Returns None if \p Load reads memory.
  static Optional<ConstantFileLocation> of(const Instruction &Load);
  void attachTo(ArrayRef<Instruction *> Loads) const;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_CONSTANTFILELOCATION_H
