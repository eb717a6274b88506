//===- NestCopy.h - Copy all iterations of a loop nest ----------*- C++ -*-===//
//
// Fully unrolls a loop and all loops in it at once, by following their control
// flow with the values that are constant. Whatever folds isn't copied, so that
// the size of the copy is known exactly, and any trip count can be found that
// follows from constants:
//
//   for (len = 2; len <= 8; len <<= 1)
//     for (i = 0; i < 8; i += len)
//       for (j = 0; j < len / 2; j++)
//         if (x[i + j] < 0) return;
//
// LLVM's unroller copies one loop after the other, and needs trip counts that
// scalar evolution can compute.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_NESTS_NESTCOPY_H
#define KCLC_TRANSFORMS_UNROLL_NESTS_NESTCOPY_H

#include "Transforms/Unroll/Nests/RedundantEnd.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/Analysis/InstructionSimplify.h"

namespace llvm {
class AllocaInst;
class AssumptionCache;
class DominatorTree;
class Loop;
class LoopInfo;
class ScalarEvolution;

namespace KGPU {

class NestCopy {
public:
  /// \p L has to be in simplified and LCSSA form. \p IfConverts allows selects
  /// instead of branches around stores to private variables, which is
  /// profitable if these move to registers. Ignores \p End.
  NestCopy(Loop &L, LoopInfo &Loops, bool IfConverts,
           const RedundantEnd &End = {});
  /// Deletes the copy, unless it has replaced the loop.
  ~NestCopy();
  NestCopy(const NestCopy &) = delete;
  NestCopy &operator=(const NestCopy &) = delete;

  /// Copies all iterations, at most \p MaxIterations of the outermost loop, or
  /// 0 if unknown. Returns false if a trip count doesn't follow from constants,
  /// or if the copy has more than \p MaxSize instructions, without accesses to
  /// private variables.
  bool run(unsigned MaxIterations, unsigned MaxSize);
  /// Replaces the loop with the copy. Returns true if the loops around it may
  /// no longer be in simplified and LCSSA form.
  bool replaceLoop(ScalarEvolution &SE, DominatorTree &DT,
                   AssumptionCache &Assumptions);

  /// The number of instructions in the copy, with these accesses.
  unsigned getSize() const { return Size + PrivateAccesses; }
  /// The private variables that the copy accesses at a variable offset.
  const SmallPtrSetImpl<const AllocaInst *> &getIndexed() const {
    return Indexed;
  }

  bool hasIfConverted() const { return HasIfConverted; }

private:
  /// An edge between blocks of the copy, whose end doesn't exist yet.
  struct Edge {
    BasicBlock *From;
    /// The successor of \c From; none if \c From has no terminator yet.
    Optional<unsigned> Successor;
    /// The incoming values of the PHIs at the end.
    SmallVector<Value *, 4> Values;
  };

  Value *get(Value *V) const;
  void addEdge(BasicBlock &From, Optional<unsigned> Successor,
               const BasicBlock &Source, BasicBlock &To);
  static void connect(const Edge &E, BasicBlock &To);
  BasicBlock &enter(BasicBlock &Block);
  bool copyIterations(const Loop &Inner, unsigned MaxIterations);
  bool copyBlock(BasicBlock &Block);
  void copyInstruction(Instruction &I, BasicBlock &Copy,
                       Value *Condition = nullptr);
  bool ifConvert(BasicBlock &Block, BasicBlock &Copy);
  void copyTerminator(BasicBlock &Block, BasicBlock &Copy);
  Value *simplify(Instruction &I) const;
  void count(const Instruction &I);
  bool isPartlyKnown(const Value &Condition, unsigned Depth = 0) const;

  Loop &L;
  LoopInfo &Loops;
  const bool IfConverts;
  bool HasIfConverted = false;
  const RedundantEnd End;
  const SimplifyQuery Query;
  /// For each loop in topological order, its own blocks, and the headers of the
  /// next inner loops.
  DenseMap<const Loop *, SmallVector<BasicBlock *, 8>> Blocks;
  /// The last copy of each value.
  DenseMap<const Value *, Value *> Copies;
  DenseMap<BasicBlock *, SmallVector<Edge, 4>> Pending;
  SmallVector<BasicBlock *, 16> Created;
  /// Loops with an exit condition that is constant in the current iteration, at
  /// least in part.
  SmallPtrSet<const Loop *, 4> Decided;
  SmallPtrSet<const AllocaInst *, 4> Indexed;
  /// Whether scopes of arguments with restrict end with an iteration.
  bool HasScopes = false;
  unsigned Size = 0, PrivateAccesses = 0, Visited = 0, MaxSize = 0;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_NESTS_NESTCOPY_H
