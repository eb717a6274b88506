//===- LoopUnswitching.h - Copy loops for a condition -----------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_FLOW_LOOPUNSWITCHING_H
#define KCLC_TRANSFORMS_FLOW_LOOPUNSWITCHING_H

namespace llvm {
class DominatorTree;
class Loop;
class LoopInfo;
class Value;

namespace KGPU {

/// Executes \p L only if \p Condition holds, and otherwise a copy, which is
/// returned. \p Condition has to be available in the preheader of \p L, which
/// has to be in simplified and in LCSSA form. Keeps both forms.
Loop &unswitchLoop(Loop &L, Value &Condition, LoopInfo &Loops,
                   DominatorTree &Tree);

/// Replaces the uses of \p Condition in \p L with its \p Result. Leaves
/// branches on constants.
void replaceInLoop(Value &Condition, bool Result, const Loop &L);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_LOOPUNSWITCHING_H
