//===- SCEVImpliedViaMerge.cpp - The answer to some questions about loops -===//
//
// Where this iteration's x is above 0, the scalar evolution analysis takes the
// x of the last iteration for one above 0 as well. The code of this function
// takes the place of the one that does so (ScalarEvolution::isImpliedViaMerge).
//
// It also takes the place of those that look for a condition by which a counter
// can't wrap, in its loop and in front of it. The counter of each condition on
// the way is a question of the same kind: in a row of loops, which unrolling
// makes of two, they take the fourth power of its length. What only they can
// prove changes no program of the tests.
//
// The function must need no address and no other section. It returns false, or
// no flags.
//
//===----------------------------------------------------------------------===//

extern "C" __attribute__((section(".text.never"))) unsigned
kclc_never_implied() {
  return 0;
}
