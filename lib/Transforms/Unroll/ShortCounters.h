//===- ShortCounters.h - Narrow induction variables: no 64 bits to count --===//

#ifndef KCLC_TRANSFORMS_UNROLL_SHORTCOUNTERS_H
#define KCLC_TRANSFORMS_UNROLL_SHORTCOUNTERS_H

namespace llvm {
class Pass;

/// Lets loops count in a word what they count in two, where they never get so
/// far that they need the second one, or in a part of one. The strength
/// reduction of loops also wants tests that it can make use of.
Pass *createShortCountersPass(bool StrengthReductionFollows = false);
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_SHORTCOUNTERS_H
