//===- LocalBroadcast.h - Broadcast patterns of local loads -----*- C++ -*-===//
//
// Source code can specify a broadcast pattern for the loads of a local
// variable. The named metadata "lm_broadcast_control" passes that on to
// instruction selection.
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
/// The patterns are 0 to 2.
DenseMap<const GlobalVariable *, unsigned> getLocalBroadcasts(const Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_LOCALBROADCAST_H
