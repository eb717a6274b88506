//===- AliasWalkLimit.cpp - Pointers that change places in a long row -----===//
//
// The basic alias analysis compares what two pointers may have been chosen
// from, and forgets at each phi what it has compared: 24 steps of "if (*q < *p)
// swap(p, q)" never ended. Whoever asks gets an answer after some comparisons:
// the two may be the same.
//
//===----------------------------------------------------------------------===//

#include "Interface/Library/WrappedIndexes.h"

using namespace llvm;

AliasResult findAliasSoon(
    BasicAAResult &Analysis, const MemoryLocation &A, const MemoryLocation &B,
    AAQueryInfo &Query) __asm__("__wrap__ZN4llvm13BasicAAResult5aliasERKNS_"
                                "14MemoryLocationES3_RNS_11AAQueryInfoE");

/// Ordinary questions take less than 16.
static constexpr unsigned MostComparisons = 64;

static thread_local unsigned Comparisons = 0; ///< for the question at hand

AliasResult findAliasSoon(BasicAAResult &Analysis, const MemoryLocation &A,
                          const MemoryLocation &B, AAQueryInfo &Query) {
  const bool IsNew = Query.Depth <= 1;
  Comparisons = IsNew ? 0 : Comparisons + 1;
  if (Comparisons > MostComparisons)
    return AliasResult::MayAlias;
  return KGPU::findSafeAlias(Analysis, A, B, Query);
}
