//===- InsertionLoop.h - Insert into lists without early exit ---*- C++ -*-===//
//
// Insertion sorts, and lists of the nearest neighbours, move elements until the
// new one fits:
//
//   for (k = i; k > 0 && a[k - 1] > x; k--)
//     a[k] = a[k - 1];
//   a[k] = x;
//
// Such a loop can also visit all elements, and exchange none after that:
//
//   a[i] = x;
//   for (k = i, moves = true; k > 0; k--) {
//     moves = moves && a[k - 1] > x;
//     if (moves) exchange(a[k - 1], a[k]);
//   }
//
// When it is unrolled then, all indexes are constant, and no branches remain.
// If the elements are sorted, a[k - 1] > a[k] is enough as condition, and
// integers only need a minimum and a maximum.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_NESTS_INSERTIONLOOP_H
#define KCLC_TRANSFORMS_UNROLL_NESTS_INSERTIONLOOP_H

#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/IRBuilder.h"

namespace llvm {
class AllocaInst;
class DominatorTree;
class Loop;
class LoopInfo;
class ScalarEvolution;

namespace KGPU {

class InsertionLoop {
public:
  explicit InsertionLoop(const Loop &L) : L(&L) {}

  /// Whether the loop only moves elements of private arrays. Several arrays can
  /// move together, such as distances and their indexes.
  bool isInsertion(ScalarEvolution &SE);
  bool movesElementsOf(const AllocaInst &Array) const;
  /// Whether \p Access stores a new element after the loop.
  bool inserts(const Instruction &Access) const;
  /// Makes the loop visit all elements. No other access to the arrays may
  /// escape.
  void visitAll(const LoopInfo &Loops, ScalarEvolution &SE, DominatorTree &DT);

private:
  /// An element that the loop moves to the place before.
  struct Move {
    LoadInst *Next;
    StoreInst *Store;
    /// Stores the new element after the loop. Null if the loop exchanges
    /// elements already.
    StoreInst *Insert = nullptr;
    bool Exchanges = false;
  };

  bool matchBlocks();
  bool matchIndex();
  bool isNext(Value &Address, Value &Place) const;
  bool isOtherMember(StoreInst &Store, const Move &M) const;
  bool addMove(StoreInst &Store);
  bool isExchange(StoreInst &Store);
  bool isSamePlace(Value &Address, const Move &M) const;
  bool isLastIndex(Value &V, ScalarEvolution &SE) const;
  bool findInsertions(ScalarEvolution &SE);
  bool isOnlyAddress(const Value &V) const;
  Value *moveAddress(IRBuilder<> &B, Value &Address, Value &NewIndex) const;
  void exchange(const Move &M);
  const Move *findSortedKeys(const LoopInfo &Loops, ScalarEvolution &SE,
                             const DominatorTree &DT) const;
  bool isSorted(AllocaInst &Array, const LoopInfo &Loops, ScalarEvolution &SE,
                const DominatorTree &DT) const;
  bool growsFromOne(ScalarEvolution &SE) const;

  const Loop *L;
  /// The blocks that end the loop where the element fits, and at the last
  /// element.
  BasicBlock *Test = nullptr, *Bound = nullptr;
  BasicBlock *Before = nullptr, *Latch = nullptr, *Exit = nullptr;
  /// The last block that is always executed before the loop, and the first one
  /// after it.
  BasicBlock *Entry = nullptr, *Join = nullptr;
  PHINode *Index = nullptr;
  Value *NextIndex = nullptr;
  int64_t Step = 0; ///< 0 if it isn't constant.
  /// The index after the loop.
  PHINode *Last = nullptr;
  SmallVector<Move, 2> Moves;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_NESTS_INSERTIONLOOP_H
