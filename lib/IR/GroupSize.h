//===- GroupSize.h - The work-groups that a kernel runs in ------*- C++ -*-===//

#ifndef KCLC_IR_GROUPSIZE_H
#define KCLC_IR_GROUPSIZE_H

#include "llvm/ADT/Optional.h"
#include <array>

namespace llvm {
class Function;

namespace KGPU {

/// The work-items of a group in each dimension, where \p Kernel requires them.
Optional<std::array<unsigned, 3>>
getRequiredGroupExtents(const Function &Kernel);

/// All work-items of such a group.
Optional<unsigned> getRequiredGroupSize(const Function &Kernel);

/// The work-items of the largest group that \p Kernel can run in.
unsigned getMaxGroupSize(const Function &Kernel);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_GROUPSIZE_H
