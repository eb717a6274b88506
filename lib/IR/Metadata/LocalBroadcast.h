//===- LocalBroadcast.h - Broadcast patterns of local loads -----*- C++ -*-===//
//
// Source code can specify that the lanes of a wave load the same words of a
// local variable at the same time, in one of three patterns. The named metadata
// "lm_broadcast_control" passes that on to instruction selection.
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
