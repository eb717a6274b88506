//===- Texts.h - Print expressions for reports ------------------*- C++ -*-===//
//
// Prints values and SCEVs as short text, for the reports about memory accesses
// (Reports.h): (LX add 1) is the local ID in X plus 1, and (4 * NX) four times
// the global size in X. Conversions are omitted.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_ACCESSPATTERNS_TEXTS_H
#define KCLC_ANALYSIS_ACCESSPATTERNS_TEXTS_H

#include "Analysis/AccessPatterns/FloatSum.h"
#include <string>

namespace llvm {
class SCEV;
class ScalarEvolution;
class Value;

namespace KGPU {

/// Returns the text of \p V. Contains a question mark for deeply nested
/// operations.
std::string ValueToString(const Value *V, unsigned Depth = 0);
/// Prints an add recurrence as the induction variable of its loop, if LLVM
/// finds one.
std::string SCEVToString(const SCEV *S, ScalarEvolution &SE);
std::string getText(const Optional<FloatSum> &Sum, ScalarEvolution &SE);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_ACCESSPATTERNS_TEXTS_H
