//===- Hints.h - Hints to improve memory locality ---------------*- C++ -*-===//
//
// Prints hints for programmers, how they can change accesses to a buffer to
// improve locality. Compares the offsets between the accesses of a block to the
// same buffer, and suggests for example to access rows instead of columns, or
// to merge adjacent accesses to vectors.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_ACCESSPATTERNS_HINTS_H
#define KCLC_ANALYSIS_ACCESSPATTERNS_HINTS_H

#include "Analysis/AccessPatterns/Shapes.h"

namespace llvm {
class raw_ostream;

namespace KGPU {

/// An offset in X and in Y, in elements. Each is None if it can't be computed.
using Distance = std::pair<Optional<FloatSum>, Optional<FloatSum>>;

Distance getDistance(const Access &A, const Access &From, ScalarEvolution &SE);

/// Converts \p Offset in X from bytes to elements, if \p A has its X in bytes.
Optional<FloatSum> convertToElements(const Optional<FloatSum> &Offset,
                                     const Access &A);

/// Prints the hints for \p Group, one in each line.
void printHints(raw_ostream &OS, AccessGroup Group, ScalarEvolution &SE);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_ACCESSPATTERNS_HINTS_H
