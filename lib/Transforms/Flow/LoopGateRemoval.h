//===- LoopGateRemoval.h - Remove loop gates --------------------*- C++ -*-===//
//
// A loop gate is a block through which all paths of an iteration go, so that
// LLVM's passes keep their code in the loop (LoopGates.h). After these passes,
// the detour isn't needed: lanes that leave a loop wait after it in any case.
// So paths that always leave the loop branch directly to the code after it:
//
//   found:                                found:
//     br label %gate                        br label %after
//   next:                                 next:
//     %more = icmp ult i32 %i, %n           %more = icmp ult i32 %i, %n
//     br label %gate                        br label %gate
//   gate:                                 gate:
//     %way = phi i1 [ false, %found ],      br i1 %more, label %start,
//                   [ %more, %next ]                     label %after
//     call void @llvm.kgpu.loop.gate()
//     br i1 %way, label %start,
//                 label %after
//
// The loop keeps a single back edge. If the gate contains other instructions,
// these paths get a copy of them. They keep the detour if there are more than a
// few, or if any accesses memory or is convergent.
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
