//===- SelectedIndexes.h - Select between elements of an array --*- C++ -*-===//
//
// A private array with variable indexes usually remains in memory. But in an
// unrolled sort or elimination, a variable index is one of a few constants: the
// position of the smallest element so far, or the row with the pivot. Then each
// element can be in a register of its own, and accesses select between them:
//
//   %m = select %c, 3, 1         %v = select %c, %a3, %a1
//   %v = load %a + %m      =>    %a3 = select (%m == 3), %x, %a3
//   store %x, %a + %m            %a1 = select (%m == 1), %x, %a1
//
// In loops over very short arrays, an index may be unknown: it is compared with
// all values.
//
// Without this, selection sorts of a few elements run 2.5 times as long.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_ARRAYS_SELECTEDINDEXES_H
#define KCLC_TRANSFORMS_ARRAYS_SELECTEDINDEXES_H

#include "Transforms/Arrays/ArrayShape.h"
#include "llvm/ADT/DenseMap.h"
#include <map>

namespace llvm {
class DominatorTree;

namespace KGPU {

/// The number of constants that selects choose \p Index from, or 0 if it may
/// have other values. Branches that change an index, such as that of a stack,
/// would remain in unrolled loops, and take long to compile.
unsigned countSelectedConstants(Value &Index);

class SelectedIndexes {
public:
  /// \p Shape describes \p Array.
  SelectedIndexes(const ArrayShape &Shape, AllocaInst &Array,
                  const DominatorTree &Tree);

  /// Whether replace() is possible and profitable. Has to be called before it.
  bool canReplace();
  /// Inserts selects for all accesses. Returns one alloca for each element,
  /// which the caller has to promote to registers (mem2reg). The caller also
  /// has to erase the accesses to the array.
  SmallVector<AllocaInst *, 4> replace();

private:
  /// The values that the variable of an access may have.
  struct Choices {
    SmallVector<int64_t, 8> Values;
    unsigned NumSelects = 0;
    bool CanFollow = true; ///< Elements can be selected like the index.
    bool HasAll = false;   ///< The variable may have any value.

    /// Whether to select an element in the same way as its index, instead of
    /// comparing the index.
    bool usesSelects() const {
      return CanFollow && NumSelects <= 2 * Values.size();
    }
    /// The number of instructions for each component.
    int getCost(bool IsLoad) const {
      return IsLoad && usesSelects() ? NumSelects
                                     : 2 * (Values.size() - IsLoad);
    }
  };

  /// An index, with the cast, the constants and the type of an access that uses
  /// it.
  using Key = std::tuple<Value *, unsigned, Type *, int64_t, int64_t, Type *>;
  using LoadedValues = std::map<Key, Value *>;

  static Key getKey(const ArrayAccess &A, Value &Index);
  void findLastWrite();
  bool isFinalAt(const Instruction &I) const;
  bool findChoices(const ArrayAccess &A, Choices &Result);
  bool findUnknownChoices(const ArrayAccess &A, Choices &Result) const;
  int64_t getOffset(const ArrayAccess &A, int64_t Value) const;
  bool isInside(const ArrayAccess &A, int64_t Offset) const;
  bool addElement(Type &Ty, int64_t Offset);
  bool isProfitable() const;
  Value *loadElement(IRBuilder<> &B, const ArrayAccess &A, int64_t Value) const;
  Value *loadSelected(IRBuilder<> &B, const ArrayAccess &A, Value *Index,
                      LoadedValues &Loaded);
  Value *load(IRBuilder<> &B, const ArrayAccess &A, const Choices &C);
  void store(IRBuilder<> &B, const ArrayAccess &A, const Choices &C) const;

  const ArrayShape &Shape;
  AllocaInst &Array;
  const DominatorTree &Tree;
  const DataLayout &Layout;
  const int64_t Size;
  /// The write that all others dominate, or null if there is none.
  const Instruction *LastWrite = nullptr;
  /// Selected after the last write. Null if only counted.
  LoadedValues FinalValues;
  SmallVector<Choices, 16> AllChoices; ///< Of the accesses in their order.
  /// By the offset of the element. Null until replace().
  std::map<int64_t, std::pair<Type *, AllocaInst *>> Elements;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_ARRAYS_SELECTEDINDEXES_H
