//===- InexactFloatCounters.h - Floats that step past whole numbers -------===//

#ifndef KCLC_PIPELINE_INEXACTFLOATCOUNTERS_H
#define KCLC_PIPELINE_INEXACTFLOATCOUNTERS_H

namespace llvm {
class Function;

/// Whether a loop counts in floating point where not every whole number exists:
/// for (half x = 0; x < 3000; x += 3). Integers would count other steps.
bool hasRoundedCounters(const Function &F);

} // namespace llvm

#endif // KCLC_PIPELINE_INEXACTFLOATCOUNTERS_H
