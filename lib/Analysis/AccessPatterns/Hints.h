//===- Hints.h - What would bring accesses closer ---------------*- C++ -*-===//

#ifndef KCLC_ANALYSIS_ACCESSPATTERNS_HINTS_H
#define KCLC_ANALYSIS_ACCESSPATTERNS_HINTS_H

#include "Analysis/AccessPatterns/Shapes.h"

namespace llvm {
class raw_ostream;

namespace KGPU {

/// Along X and along Y, in elements; none where nobody can tell.
using Distance = std::pair<Optional<FloatSum>, Optional<FloatSum>>;

Distance getDistance(const Access &A, const Access &From, ScalarEvolution &SE);

/// A way along X of \p A, in elements where X counts bytes.
Optional<FloatSum> getElements(const Optional<FloatSum> &Way, const Access &A);

/// One line for each thing to do about accesses of global memory.
void printHints(raw_ostream &OS, AccessGroup Group, ScalarEvolution &SE);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_ACCESSPATTERNS_HINTS_H
