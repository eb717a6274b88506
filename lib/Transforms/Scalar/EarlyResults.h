//===- EarlyResults.h - What loops keep registers for (live ranges) -------===//

#ifndef KCLC_TRANSFORMS_SCALAR_EARLYRESULTS_H
#define KCLC_TRANSFORMS_SCALAR_EARLYRESULTS_H

namespace llvm {
class Loop;

namespace KGPU {

/// Computes in front of \p L what stands behind it, where the operands would
/// take so many registers in the loop that too few waves were left. \p L has a
/// block in front.
bool computeResultsEarly(const Loop &L);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_EARLYRESULTS_H
