//===- ValueSearch.h - Search operands and users without repetition -------===//
//
// Searches the operands or users of a value transitively, and visits each value
// once. Plain recursion takes exponential time if instructions use the one
// before them twice, as hashes, sorting networks and unrolled loops do.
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

/// The answer for one value: Open continues with its operands or users, and
/// Refused ends the search.
enum class Verdict { Accepted, Refused, Open };

/// Larger searches return false, since passes may start one for each of many
/// values.
constexpr unsigned MaxVisitedValues = 1000;

/// Whether \p Judge accepts \p V, or accepts all operands of each value for
/// which it returns Open. A cycle through a PHI node is accepted.
bool acceptsSources(const Value &V, function_ref<Verdict(const Value &)> Judge,
                    unsigned Max = MaxVisitedValues);

/// Whether \p Judge accepts all uses of \p V, and those of each user for which
/// it returns Open.
bool acceptsUses(const Value &V, function_ref<Verdict(const Use &)> Judge,
                 unsigned Max = MaxVisitedValues);

/// Whether \p V combines two operands, which are returned in \p A and \p B.
using Splitter = function_ref<bool(Value *V, Value *&A, Value *&B)>;

/// Returns the leaves of a tree of operations that \p Split matches, such as
/// the factors of a product or the comparisons of a condition. Each is returned
/// once, in order. Returns None for large trees.
Optional<SmallVector<Value *, 4>> getParts(Value &Whole, Splitter Split);

// Match `and` and `or` of conditions, including their forms as selects.
bool splitAnd(Value *V, Value *&A, Value *&B);
bool splitOr(Value *V, Value *&A, Value *&B);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_VALUESEARCH_H
