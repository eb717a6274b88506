//===- ConditionalUpdates.h - Conditions that replace a variable *- C++ -*-===//
//
// After if-conversion, a loop replaces a variable by nested selects, whose
// conditions may be combined. Collects what has to hold for a new value:
//
//   if (a)                     %s = select i1 %b, %x, %m
//     ...                =>    %m.next = select i1 %a, %m, %s
//   else if (b)
//     m = x;                   m is replaced with x if !a and b
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_SEARCHES_CONDITIONALUPDATES_H
#define KCLC_TRANSFORMS_UNROLL_SEARCHES_CONDITIONALUPDATES_H

#include "llvm/ADT/Optional.h"
#include "llvm/ADT/STLFunctionalExtras.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/IRBuilder.h"

namespace llvm {
class CmpInst;
class Loop;
class PHINode;
class SelectInst;

namespace KGPU {

/// A condition that is true or false.
struct Fact {
  Value *Condition;
  bool IsTrue;

  bool operator==(const Fact &Other) const {
    return Condition == Other.Condition && IsTrue == Other.IsTrue;
  }
};

/// The next value of \p Phi is \p New if all of \p Facts hold, and else \p Phi.
struct Update {
  PHINode *Phi;
  Value *New;
  SmallVector<Fact, 4> Facts;
  SmallVector<SelectInst *, 2> Selects; ///< From the latch's value on.
};

/// Returns the select that computes the next value of \p Phi, in the header of
/// \p L, or null if that isn't a select or the loop has other uses for it.
SelectInst *getNextSelect(const Loop &L, const PHINode &Phi);

/// Matches the value of \p Phi, in the header of \p L, for the next iteration.
/// The result has no facts if that has other uses in the loop, or isn't
/// conditional.
Update findUpdate(const Loop &L, PHINode &Phi);

/// Returns what \p V selects, as far as \p IsTrue knows the conditions.
Value *getSelected(Value *V,
                   function_ref<Optional<bool>(const Value &)> IsTrue);

/// Returns a condition that is true if all of \p Facts hold.
Value *createCondition(IRBuilder<> &B, ArrayRef<Fact> Facts);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_SEARCHES_CONDITIONALUPDATES_H
