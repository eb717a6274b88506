//===- MaxConstantSize.h - How far kernels read their constants -*- C++ -*-===//
//
// Small data behind a kernel's parameter in constant memory may move into
// registers. How much of it the kernel reads at most is said by the source or
// found out from the code, and kept in the named metadata "max_constant_size".
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_MAXCONSTANTSIZE_H
#define KCLC_IR_METADATA_MAXCONSTANTSIZE_H

#include "llvm/ADT/ArrayRef.h"

namespace llvm {
class Function;

namespace KGPU {

struct MaxConstantSize {
  uint32_t Argument; ///< its index
  uint32_t Bytes;
};

bool hasMaxConstantSizes(const Function &Kernel);
/// A kernel has one statement about all its parameters.
void addMaxConstantSizes(Function &Kernel, ArrayRef<MaxConstantSize> Sizes);
/// In bytes; -1 when nothing is known.
int getMaxConstantSize(const Function &Kernel, unsigned ArgIndex);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_MAXCONSTANTSIZE_H
