//===- WindowLoops.h - Trip counts of window loops --------------*- C++ -*-===//
//
// Matches loops whose first and last value are constants, or the same variable
// plus constants, such as the loop over the window around a pixel:
//
//   for (int i = x - 1; i <= x + 1; i++)
//
// Scalar evolution doesn't find these trip counts unless it knows that x + 1
// can't overflow. The flags of the additions say that it doesn't.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_WINDOWLOOPS_H
#define KCLC_ANALYSIS_WINDOWLOOPS_H

namespace llvm {
class ICmpInst;
class Loop;
class PHINode;

namespace KGPU {

/// A loop that tests in its header whether it ends.
struct WindowLoop {
  /// Null if the loop doesn't match.
  ICmpInst *Test = nullptr;
  PHINode *Counter = nullptr;
  /// How often the body is executed, unless it has other exits.
  unsigned TripCount = 0;
  /// The difference between the last value of the induction variable, for which
  /// the test ends the loop, and the first one.
  int Distance = 0;
};

WindowLoop matchWindowLoop(const Loop &L);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_WINDOWLOOPS_H
