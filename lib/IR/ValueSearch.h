//===- ValueSearch.h - Searches that look at each value once --------------===//
//
// What is a value made of, and who reads it? A function that calls itself for
// each operand or reader takes twice as long for each step of a program that
// reads the last one twice, as hashes, sorting networks and unrolled loops do:
// after 32 steps it never ends. These look at each value once.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_VALUESEARCH_H
#define KCLC_IR_VALUESEARCH_H

#include "llvm/ADT/Optional.h"
#include "llvm/ADT/STLFunctionalExtras.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
class Use;
class Value;

namespace KGPU {

/// What is said of one value: the search ends with the first that is refused.
enum class Verdict { Accepted, Refused, Open };

/// Longer searches refuse: many values may ask for one each.
constexpr unsigned MostValuesOfSearch = 1000;

/// Whether \p Judge accepts \p V, or all operands of what it leaves open, and
/// so on. A value of a loop that leads back to itself needs no more.
bool acceptsSources(const Value &V, function_ref<Verdict(const Value &)> Judge,
                    unsigned Most = MostValuesOfSearch);

/// Whether \p Judge accepts each use of \p V, or all uses of the readers that
/// it leaves open, and so on.
bool acceptsReaders(const Value &V, function_ref<Verdict(const Use &)> Judge,
                    unsigned Most = MostValuesOfSearch);

/// Whether \p V puts \p A and \p B together.
using Splitter = function_ref<bool(Value *V, Value *&A, Value *&B)>;

/// What \p Split leaves of \p Whole: the factors of a product, the tests of a
/// condition. Each once, in their order; none if there are many.
Optional<SmallVector<Value *, 4>> getParts(Value &Whole, Splitter Split);

/// For conditions: both have to hold, or one is enough.
bool splitAnd(Value *V, Value *&A, Value *&B);
bool splitOr(Value *V, Value *&A, Value *&B);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_VALUESEARCH_H
