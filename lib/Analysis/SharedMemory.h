//===- SharedMemory.h - What others write meanwhile -------------*- C++ -*-===//
//
// Memory that work-items share may change without a store in the code that one
// of them runs: others run the same code. One sees what they have written when
// it meets them, at a barrier, a fence, a lock or anything that may hold one.
//
// Who keeps or forwards the contents of memory asks here. The alias analyses do
// as well (Interface/Library/SharedContents.cpp): by themselves they know only
// what a call does, not what others have done until it returns.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_SHAREDMEMORY_H
#define KCLC_ANALYSIS_SHAREDMEMORY_H

namespace llvm {
class Instruction;
class Value;

namespace KGPU {

/// Whether others may write where \p Pointer leads. What restrict says of it is
/// about the pointers of one work-item: all others have the same ones.
bool isShared(const Value &Pointer);

/// Whether a work-item may see what others have written by the time \p I is
/// done.
bool mayMeetOthers(const Instruction &I);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_SHAREDMEMORY_H
