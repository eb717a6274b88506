//===- FlowRegion.h - If-conversion of nested branches ----------*- C++ -*-===//
//
// If-conversion of an acyclic region in a loop: everything between a branch and
// the join of all its paths. Unlike a FlowDiamond, it may contain other
// branches that share blocks, and loads from buffers:
//
//     switch %x, label %n [ 67: %c, 78: %end ]    %is.c = icmp eq %x, 67
//   c:                                            %d = add %a, 1
//     %d = add %a, 1                              %e = select %is.c, %d, %a
//     br label %n                            =>   %m = add %b, 1
//   n:                                            %is.n = icmp eq %x, 78
//     %e = phi [ %a, %start ], [ %d, %c ]         %r = select %is.n, %b, %m
//     %m = add %b, 1
//     br label %end
//   end:
//     %r = phi [ %m, %n ], [ %b, %start ]
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_FLOW_FLOWREGION_H
#define KCLC_TRANSFORMS_FLOW_FLOWREGION_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SetVector.h"

namespace llvm {
class BasicBlock;
class DomTreeUpdater;
class DominatorTree;
class Instruction;
class LoadInst;
class Loop;
class LoopInfo;
class PHINode;
class Value;

namespace KGPU {

/// Whether a PHI of \p Join gets the same value on several paths, so that one
/// select can replace those of several branches.
bool hasSharedValues(const BasicBlock *Join);

/// The blocks between \p Terminator and the join of all its paths.
class FlowRegion {
public:
  FlowRegion(Instruction &Terminator, const Loop &L, DominatorTree &DT);

  /// Null if the paths don't join in the same iteration, or if a block on them
  /// can't be speculated.
  BasicBlock *getJoin() const { return Join; }
  /// Issue slots that it takes to speculate all blocks and select the results.
  unsigned getSpeculationCost() const;
  bool hasLoads() const;
  /// Whether the conditions don't depend on the previous iteration, apart from
  /// induction variables. Otherwise, loads that wait for the select of their
  /// address couldn't be pending at once.
  bool hasIndependentConditions() const;
  /// Finds an address that all lanes access, for each load. Returns false if
  /// there is none.
  bool findSafeAddresses();
  /// Hoists all blocks, and replaces their PHIs and those of the join with
  /// selects.
  void convertToSelects(DomTreeUpdater &DTU, LoopInfo &LI);

private:
  bool isEnd(const BasicBlock &Block) const;
  bool isDominated(BasicBlock &Block) const;
  bool isSafeWhereSkipped(const LoadInst &Load) const;
  bool isAlwaysReached(const BasicBlock &Block, BasicBlock &From) const;
  Value *getEdgeCondition(BasicBlock &From, BasicBlock &To);
  Value *getPathCondition(BasicBlock &From, BasicBlock &To,
                          BasicBlock &Dominator);
  Value *getOwnCondition(BasicBlock &Block);
  Value *getCondition(BasicBlock &Block, BasicBlock &Dominator);
  BasicBlock &getDominator(BasicBlock &Block) const;
  Value *createSelects(PHINode &Phi);

  Instruction &Terminator;
  BasicBlock &Start;
  const Loop &L;
  DominatorTree &DT;
  /// In topological order, without the start and the join.
  SmallSetVector<BasicBlock *, 8> Blocks;
  BasicBlock *Join = nullptr;
  /// Loads that some lanes skip, with addresses that all lanes access.
  SmallVector<std::pair<LoadInst *, Value *>, 4> Loads;
  /// The conditions of edges, and of blocks if their dominator is executed.
  /// Null if they are always taken.
  DenseMap<std::pair<BasicBlock *, BasicBlock *>, Value *> EdgeConditions;
  DenseMap<BasicBlock *, Value *> OwnConditions;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_FLOWREGION_H
