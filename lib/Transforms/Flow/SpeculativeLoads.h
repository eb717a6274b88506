//===- SpeculativeLoads.h - Speculate loads by a safe address ---*- C++ -*-===//
//
// Speculates loads for if-conversion. Lanes that don't need a load can't
// execute it at its address, which may be out of bounds. But if all lanes
// access another address near the branch, before or after it, they can load
// from there instead. With selects in place of branches, many loads are pending
// at once.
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

/// Whether lanes can execute \p I without needing its result.
bool isSpeculatable(const Instruction &I);

/// Whether lanes that don't need \p Load can load from another address.
bool canSubstituteAddress(const LoadInst &Load);

/// Finds an address that lanes can load from instead of \p Load, which is in an
/// arm of \p Branch, whose arms join in \p Join. Hoists its computation above
/// the branch. Returns null if there is no such address.
Value *findAccessedAddress(const LoadInst &Load, BranchInst &Branch,
                           BasicBlock &Join, const DominatorTree &DT);

/// Makes \p Load read from \p Other in lanes where \p Condition isn't
/// \p NeededIf.
void substituteAddress(LoadInst &Load, Value &Condition, bool NeededIf,
                       Value &Other);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_SPECULATIVELOADS_H
