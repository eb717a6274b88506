//===- PackedCounters.h - Private counters that share a word (SWAR) -------===//
//
// A private array of which the program picks elements by number lies in memory.
// Where it only counts, and cannot count far, several elements fit into one
// register: adding to any of them takes a shift and a sum.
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
  /// For an array of \p Count elements of one type.
  PackedCounters(const ArrayShape &Shape, unsigned Count,
                 const DominatorTree &Tree)
      : Shape(Shape), Tree(Tree), Count(Count) {}

  /// Whether they fit into one word. Has to be asked first.
  bool fit();
  /// Lets all that reads \p Array read the word instead, and returns this,
  /// which is to be promoted. Accesses of the array are left over.
  AllocaInst *create(AllocaInst &Array);

private:
  bool findLimit(uint64_t &Limit);
  void access(const ArrayAccess &Place, AllocaInst &Word);

  const ArrayShape &Shape;
  const DominatorTree &Tree;
  unsigned Count;
  unsigned Bits = 0; ///< of a counter
  /// What a store adds to its element. Others set theirs to a constant.
  DenseMap<const Instruction *, const Use *> Added;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_ARRAYS_PACKEDCOUNTERS_H
