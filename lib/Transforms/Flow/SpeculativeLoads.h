//===- SpeculativeLoads.h - What lanes may do without need (speculation) --===//
//
// Lanes may compute what only others need. But a load must not read where the
// program wouldn't: there may be no memory. Where lanes reach some memory in
// any case, in front of a branch or behind it, those that don't ask for the
// load can read there. Then all lanes load without a branch, and many loads
// wait together.
//
//   if (x > 0)                       p = x > 0 ? &a[x - 1] : &a[x];
//     s += a[x - 1];          ->     v = *p;
//   s += a[x];                       s = x > 0 ? s + v : s;
//                                    s += a[x];
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_FLOW_SPECULATIVELOADS_H
#define KCLC_TRANSFORMS_FLOW_SPECULATIVELOADS_H

namespace llvm {
class BasicBlock;
class BranchInst;
class DominatorTree;
class Instruction;
class LoadInst;
class Value;

namespace KGPU {

/// Whether more lanes than the program asks for may compute \p I.
bool isSpeculatable(const Instruction &I);

/// Whether \p Load may read elsewhere in lanes that don't need it.
bool canSubstituteAddress(const LoadInst &Load);

/// Where lanes can read instead of \p Load, in an arm of \p Branch whose ways
/// meet in \p End. The address is known in front of the branch;
/// null if there is no such place.
Value *findReachedAddress(const LoadInst &Load, BranchInst &Branch,
                          BasicBlock &End, const DominatorTree &DT);

/// Lets \p Load read at \p Other where \p IsAsked, which is known there, isn't
/// \p Answer.
void readElsewhere(LoadInst &Load, Value &IsAsked, bool Answer, Value &Other);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_SPECULATIVELOADS_H
