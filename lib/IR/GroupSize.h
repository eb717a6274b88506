//===- GroupSize.h - Work-group size of a kernel ----------------*- C++ -*-===//

#ifndef KCLC_IR_GROUPSIZE_H
#define KCLC_IR_GROUPSIZE_H

#include "llvm/ADT/Optional.h"
#include <array>

namespace llvm {
class Function;

namespace KGPU {

/// The size in each dimension that reqd_work_group_size specifies, if any.
Optional<std::array<unsigned, 3>>
getRequiredGroupExtents(const Function &Kernel);

/// The product of these.
Optional<unsigned> getRequiredGroupSize(const Function &Kernel);

/// The required size, else the largest that the chip supports.
unsigned getMaxGroupSize(const Function &Kernel);

/// The bytes of local memory that private arrays of each work-item can move to.
/// Leaves space for four waves, which hide the latency of other accesses: 0 if
/// \p Kernel requires no group size, since each group would then occupy memory
/// for the largest one.
unsigned getLocalBytesPerItem(const Function &Kernel);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_GROUPSIZE_H
