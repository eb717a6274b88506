//===- ShortCircuits.h - Merge branches with a common successor -*- C++ -*-===//
//
// Merges the two branches of a short-circuit evaluation, as && and || compile
// to, into one on both conditions. All lanes evaluate the second condition,
// which is cheaper than a divergent branch.
//
//     br %a, label %more, label %out            %b = icmp ...
//   more:                                 =>    %c = or (not %a), (not %b)
//     %b = icmp ...                             br %c, label %out, label %in
//     br %b, label %in, label %out
//
// Also merges a branch whose successors both branch to the same two blocks.
// LLVM creates these when one path through a && b skips the first condition:
//
//     br %a, label %x, label %y                 %c = select %a, %b, %d
//   x:                                          br %c, label %in, label %out
//     br %b, label %in, label %out          =>
//   y:
//     br %d, label %in, label %out
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_FLOW_SHORTCIRCUITS_H
#define KCLC_TRANSFORMS_FLOW_SHORTCIRCUITS_H

namespace llvm {
class BasicBlock;
class BranchInst;
class DomTreeUpdater;

namespace KGPU {

/// A branch in a successor of another one that has the same second successor.
struct ShortCircuit {
  /// Null if there is none.
  BranchInst *Branch = nullptr;
  /// The successor of both branches.
  BasicBlock *Shared = nullptr;
  /// The successor of only this branch.
  BasicBlock *Other = nullptr;
};

/// Matches a short circuit of \p First with the branch that ends its successor
/// \p Index.
ShortCircuit findShortCircuit(const BranchInst &First, unsigned Index);

/// Merges the branch of \p Next into \p First, and deletes its block, whose
/// instructions have to be speculatable.
void mergeBranches(BranchInst &First, const ShortCircuit &Next,
                   DomTreeUpdater &DTU);

/// Whether both successors of \p Branch only have it as a predecessor, and
/// branch to the same two blocks.
bool hasCommonSuccessors(const BranchInst &Branch);

/// Replaces \p Branch, which has common successors, with one to these. The
/// instructions of both paths have to be speculatable.
void mergePaths(BranchInst &Branch, DomTreeUpdater &DTU);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_SHORTCIRCUITS_H
