//===- LoopIfConversion.h - If-conversion in innermost loops ----*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_FLOW_LOOPIFCONVERSION_H
#define KCLC_TRANSFORMS_FLOW_LOOPIFCONVERSION_H

namespace llvm {
class DominatorTree;
class Loop;
class LoopInfo;

namespace KGPU {

/// Replaces short branches in \p L with selects, as the pass does. For passes
/// that remove loads from its arms. \p L has to be an innermost loop.
bool convertBranches(const Loop &L, DominatorTree &DT, LoopInfo &LI);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_LOOPIFCONVERSION_H
