//===- ConstantFileLocation.h - Where the constant file has data ----------===//
//
// Small constant data moves from memory into constant registers before
// instructions are selected. Each load of it says where it is now, in its
// metadata "promote.to.buffer"; selection turns the load into a move.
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
    Scalar = 0,   ///< First counts scalars of the data's own size.
    Argument = 1, ///< First is the serial number of a kernel's argument.
    Bounded = 2,  ///< As Scalar; the hardware gives zero outside of the data.
    Indexed = 3,  ///< As Scalar; the position is always computed at run time.
  };

  uint32_t First;
  uint32_t Size; ///< of the data, in scalars
  Kind Where;

  /// None for a load from memory.
  static Optional<ConstantFileLocation> of(const Instruction &Load);
  void attachTo(ArrayRef<Instruction *> Loads) const;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_CONSTANTFILELOCATION_H
