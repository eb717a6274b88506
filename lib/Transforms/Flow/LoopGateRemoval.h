//===- LoopGateRemoval.h - Exits that don't pass a gate ---------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_FLOW_LOOPGATEREMOVAL_H
#define KCLC_TRANSFORMS_FLOW_LOOPGATEREMOVAL_H

namespace llvm {
class Function;

namespace KGPU {

/// Removes all gates of \p F (see LoopGates.h), whose blocks stand in the order
/// in which lanes run them. Lanes that leave a loop wait behind it anyway, and
/// branch there from where they are:
///
///   found:                                found:
///     br label %gate                        br label %behind
///   next:                                 next:
///     %more = icmp ult i32 %i, %n           %more = icmp ult i32 %i, %n
///     br label %gate                        br i1 %more, label %start,
///   gate:                                                label %behind
///     %way = phi i1 [ false, %found ],
///                   [ %more, %next ]
///     call void @llvm.kgpu.loop.gate()
///     br i1 %way, label %start,
///                 label %behind
///
/// Those that go on still do so in one place.
void removeLoopGates(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_LOOPGATEREMOVAL_H
