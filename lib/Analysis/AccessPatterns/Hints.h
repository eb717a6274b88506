//===- Hints.h - Hints to improve memory locality ---------------*- C++ -*-===//
//
// Recognises accesses of a block to one buffer that could have a better
// locality, from the offsets between them, and prints what the programmer can
// change: access rows instead of columns, reorder the accesses, or merge
// adjacent ones to vectors.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_ACCESSPATTERNS_HINTS_H
#define KCLC_ANALYSIS_ACCESSPATTERNS_HINTS_H

#include "Analysis/AccessPatterns/Shapes.h"

namespace llvm {
class raw_ostream;

namespace KGPU {

/// The offset in X and Y, in elements. None if it can't be computed.
using Distance = std::pair<Optional<FloatSum>, Optional<FloatSum>>;

Distance getDistance(const Access &A, const Access &From, ScalarEvolution &SE);

/// Converts \p Offset in X from bytes to elements, if \p A has its X in bytes.
Optional<FloatSum> convertToElements(const Optional<FloatSum> &Offset,
                                     const Access &A);

/// Prints a line for each change that would improve the locality of \p Group.
void printHints(raw_ostream &OS, AccessGroup Group, ScalarEvolution &SE);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_ACCESSPATTERNS_HINTS_H
