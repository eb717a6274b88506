//===- DispatchUniformity.h - Values of a whole dispatch --------*- C++ -*-===//
//
// Much that a kernel computes depends on its arguments and on the range only:
// every work-item gets the same.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_DISPATCHUNIFORMITY_H
#define KCLC_ANALYSIS_DISPATCHUNIFORMITY_H

#include "llvm/ADT/SetVector.h"

namespace llvm {
class Function;
class Instruction;

namespace KGPU {

/// The instructions of \p Kernel whose value is equal for all work-items of a
/// dispatch, wherever one of them computes it; operands come first. PHI nodes
/// are missing: they also depend on the path.
SetVector<Instruction *> findDispatchValues(Function &Kernel);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_DISPATCHUNIFORMITY_H
