//===- LocalBroadcast.h - How lanes share loads of local memory -*- C++ -*-===//
//
// A source may say that the lanes of a wave read the same words of a local
// variable at a time, in one of three patterns. The named metadata
// "lm_broadcast_control" carries that to the selection of the loads.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_LOCALBROADCAST_H
#define KCLC_IR_METADATA_LOCALBROADCAST_H

#include "llvm/ADT/DenseMap.h"

namespace llvm {
class GlobalVariable;
class Module;

namespace KGPU {

void addLocalBroadcast(GlobalVariable &Variable, unsigned Pattern);
/// Patterns from 0 to 2.
DenseMap<const GlobalVariable *, unsigned> getLocalBroadcasts(const Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_LOCALBROADCAST_H
