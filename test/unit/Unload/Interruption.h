//===- Interruption.h - Something happens inside a compile ------*- C++ -*-===//
//
// The compiler searches texts for letters thousands of times, by a function
// that this program has in place of the C library's. So anything can happen at
// a place of a compile that is the same in each run.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TEST_UNLOAD_INTERRUPTION_H
#define KCLC_TEST_UNLOAD_INTERRUPTION_H

/// Calls \p What once, behind \p NumSearches. Null for nothing.
void interruptAfter(long NumSearches, void (*What)());

/// Whether it has not been called yet.
bool isInterruptionLeft();

#endif // KCLC_TEST_UNLOAD_INTERRUPTION_H
