//===- CounterChains.h - Counters that go on through many loops -*- C++ -*-===//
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
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_COUNTERCHAINS_H
#define KCLC_TRANSFORMS_UNROLL_COUNTERCHAINS_H

namespace llvm {
class FunctionPass;

/// Makes such phis where counters go on through many loops. Belongs in front of
/// the strength reduction of loops.
FunctionPass *createCounterChainsPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_COUNTERCHAINS_H
