//===- Texts.h - Expressions as a reader would write them -------*- C++ -*-===//
//
// Short texts for reports: (LX add 1) is a local id and 1, (4 * NX) four times
// the size of the range. Conversions are left out.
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

/// What lies deeper than ten operations is a question mark.
std::string ValueToString(const Value *V, unsigned Depth = 0);
/// A counter reads as its loop's variable, whatever its start and step.
std::string SCEVToString(const SCEV *S, ScalarEvolution &SE);
std::string getText(const Optional<FloatSum> &Sum, ScalarEvolution &SE);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_ACCESSPATTERNS_TEXTS_H
