//===- MaxConstantSize.h - Extent of constant arguments ---------*- C++ -*-===//
//
// Small data of a __constant argument can move to constant registers. The named
// metadata "max_constant_size" contains the number of bytes that a kernel reads
// from it at most, from an attribute in the source or from an analysis of the
// code.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_MAXCONSTANTSIZE_H
#define KCLC_IR_METADATA_MAXCONSTANTSIZE_H

#include "llvm/ADT/ArrayRef.h"

namespace llvm {
class Function;

namespace KGPU {

struct MaxConstantSize {
  uint32_t Argument; ///< The index of the argument.
  uint32_t Bytes;
};

bool hasMaxConstantSizes(const Function &Kernel);
/// Has to be called once per kernel, for all its arguments.
void addMaxConstantSizes(Function &Kernel, ArrayRef<MaxConstantSize> Sizes);
/// Returns the size in bytes, or -1 if it is unknown.
int getMaxConstantSize(const Function &Kernel, unsigned ArgIndex);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_MAXCONSTANTSIZE_H
