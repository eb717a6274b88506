//===- ConcurrentWrites.h - What others write meanwhile ---------*- C++ -*-===//
//
// Memory that work-items share may change without a store in the code that one
// of them runs: others run the same code. One sees what they have written when
// it meets them, at a barrier, a fence, a lock or anything that may hold one.
//
// Who keeps or forwards the contents of memory asks here. The alias analyses do
// as well (Interface/Library/BarrierModRef.cpp): by themselves they know only
// what a call does, not what others have done until it returns.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_CONCURRENTWRITES_H
#define KCLC_ANALYSIS_CONCURRENTWRITES_H

#include <cstdint>

namespace llvm {
class Instruction;
class Value;
enum class ModRefInfo : uint8_t;

namespace KGPU {

/// Whether others may write where \p Pointer leads. What restrict says of it is
/// about the pointers of one work-item: all others have the same ones.
bool isShared(const Value &Pointer);

/// What others may do to memory that they share by the time \p I is done: a
/// work-item that meets them sees what they have written, and lets them read
/// what it has written itself.
ModRefInfo getEffectOfOthers(const Instruction &I);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_CONCURRENTWRITES_H
