//===- PassPrefilters.h - Cheap checks that replace slow passes -----------===//
//
// Some passes take long even if they change nothing. These functions detect
// most such cases by scanning the instructions, without the analyses of the
// passes. They are heuristics: a pass that doesn't run may miss an
// optimisation.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PIPELINE_PASSPREFILTERS_H
#define KCLC_PIPELINE_PASSPREFILTERS_H

namespace llvm {
class Function;

/// For dead store elimination. Returns false if all stores seem to write to
/// different addresses.
bool mayHaveDeadStores(const Function &F);

/// For NaryReassociate. Whether an addition, a product or a GEP with three
/// operands has two that are also combined elsewhere, as in `(a + b) + c` and
/// `a + c`.
bool mayReassociate(const Function &F);

/// For StraightLineStrengthReduce. Whether two additions, products or GEPs seem
/// to differ by a constant multiple of one value, as in `b + 2 * s` and `b + 5
/// * s`.
bool mayReduceStrength(const Function &F);

} // namespace llvm

#endif // KCLC_PIPELINE_PASSPREFILTERS_H
