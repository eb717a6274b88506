//===- CounterChains.h - Counters that are made of many others --*- C++ -*-===//
//
//   while (text[at] != ' ') at++;
//   at += gap;
//   while (text[at] != ' ') at++;
//   ...
//
// Scalar evolution writes the counter of each loop out with those of all loops
// before it, and the strength reduction of loops computes with that for every
// two of them: 32 such loops took 4 to 13 seconds. Nobody looks through a phi
// behind a loop that only passes on what the loop leaves. Other passes over
// loops ask for these phis, and the next common subexpression elimination
// removes them.
//
// A sum of many addends, as where rows of all lengths lie one behind the other,
// is tried with each addend in a register of its own: 64 rows took 30 seconds.
// It stands for one number to the loops behind it. So does the long sum that a
// hash of hundreds of steps adds the loop's counter to.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_COUNTERCHAINS_H
#define KCLC_TRANSFORMS_UNROLL_COUNTERCHAINS_H

namespace llvm {
class FunctionPass;

/// Makes such phis, and such numbers, where counters and sums are long. Belongs
/// in front of the strength reduction of loops.
FunctionPass *createCounterChainsPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_COUNTERCHAINS_H
