//===- LoopGateRemoval.h - Remove loop gates --------------------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_FLOW_LOOPGATEREMOVAL_H
#define KCLC_TRANSFORMS_FLOW_LOOPGATEREMOVAL_H

namespace llvm {
class Function;

namespace KGPU {

/// Removes all gates of \p F (see LoopGates.h), whose blocks have to be in
/// their final order. Lanes that leave a loop wait after it in any case, so
/// exits branch there directly:
///
///   found:                                found:
///     br label %gate                        br label %after
///   next:                                 next:
///     %more = icmp ult i32 %i, %n           %more = icmp ult i32 %i, %n
///     br label %gate                        br i1 %more, label %start,
///   gate:                                                label %after
///     %way = phi i1 [ false, %found ],
///                   [ %more, %next ]
///     call void @llvm.kgpu.loop.gate()
///     br i1 %way, label %start,
///                 label %after
///
/// The loop keeps a single back edge.
void removeLoopGates(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_LOOPGATEREMOVAL_H
