//===- DispatchUniformity.h - Values uniform across a dispatch --*- C++ -*-===//
//
// Finds computations that depend only on kernel arguments and the size of the
// range, such as n / get_global_size(0). They have the same result in all
// work-items, so the preamble can compute them once.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_DISPATCHUNIFORMITY_H
#define KCLC_ANALYSIS_DISPATCHUNIFORMITY_H

#include "llvm/ADT/SetVector.h"

namespace llvm {
class Function;
class Instruction;

namespace KGPU {

/// The instructions of \p Kernel with the same result in all work-items of a
/// dispatch, operands first. PHI nodes are never included, since their value
/// depends on the path, too.
SetVector<Instruction *> findDispatchUniformValues(Function &Kernel);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_DISPATCHUNIFORMITY_H
