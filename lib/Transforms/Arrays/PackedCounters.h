//===- PackedCounters.h - Pack private counters into a word (SWAR) --------===//
//
// A private array with variable indexes usually remains in memory. But if the
// program only uses it for small counters, all of them may fit into one 32-bit
// word, which can be in a register. All stores to the array have to be
// increments or store constants, and trip counts and the known bits of the
// increments have to show that no counter outgrows its part of the word. An
// increment is then a shift and an addition, and a load is a shift and a mask:
//
//   %n = load i32, %counts + %i              %one = shl i32 1, 8 * %i
//   store i32 (%n + 1), %counts + %i   =>    %new = add i32 %all, %one
//   %a = load i32, %counts + 2               %b = lshr i32 %new, 16
//                                            %a = and i32 %b, 255
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_ARRAYS_PACKEDCOUNTERS_H
#define KCLC_TRANSFORMS_ARRAYS_PACKEDCOUNTERS_H

#include "Transforms/Arrays/ArrayShape.h"
#include "llvm/ADT/DenseMap.h"

namespace llvm {
class AllocaInst;
class DominatorTree;
class Use;

namespace KGPU {

class PackedCounters {
public:
  /// \p Shape describes an array with \p Count elements of one type.
  PackedCounters(const ArrayShape &Shape, unsigned Count,
                 const DominatorTree &Tree)
      : Shape(Shape), Tree(Tree), Count(Count) {}

  /// Whether create() is possible and profitable. Has to be called before it.
  bool canPack();
  /// Creates the word, and inserts loads and stores of it for all accesses to
  /// \p Array. Returns the alloca of the word, which the caller has to promote
  /// to a register (mem2reg). The caller also has to erase the accesses to the
  /// array.
  AllocaInst *create(AllocaInst &Array);

private:
  bool findLimit(uint64_t &Limit);
  void replaceAccess(const ArrayAccess &A, AllocaInst &Word);

  const ArrayShape &Shape;
  const DominatorTree &Tree;
  unsigned Count;
  unsigned CounterBits = 0; ///< The size of a counter.
  /// The value that a store adds to its element. All other stores write
  /// constants.
  DenseMap<const Instruction *, const Use *> Increments;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_ARRAYS_PACKEDCOUNTERS_H
