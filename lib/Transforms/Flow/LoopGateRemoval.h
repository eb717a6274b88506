//===- LoopGateRemoval.h - Remove loop gates --------------------*- C++ -*-===//
//
// A loop gate is a block through which all paths of an iteration go, so that
// LLVM's passes keep their code in the loop (LoopGates.h). After these passes,
// the detour isn't needed: lanes that leave a loop wait after it in any case.
// So exits branch directly to the code after the loop:
//
//   found:                                found:
//     br label %gate                        br label %after
//   next:                                 next:
//     %more = icmp ult i32 %i, %n           %more = icmp ult i32 %i, %n
//     br label %gate                        br i1 %more, label %start,
//   gate:                                                label %after
//     %way = phi i1 [ false, %found ],
//                   [ %more, %next ]
//     call void @llvm.kgpu.loop.gate()
//     br i1 %way, label %start,
//                 label %after
//
// The loop keeps a single back edge.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_FLOW_LOOPGATEREMOVAL_H
#define KCLC_TRANSFORMS_FLOW_LOOPGATEREMOVAL_H

namespace llvm {
class Function;

namespace KGPU {

/// Removes all gates of \p F, whose blocks have to be in their final order.
void removeLoopGates(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_LOOPGATEREMOVAL_H
