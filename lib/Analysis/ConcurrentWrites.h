//===- ConcurrentWrites.h - Memory that other work-items may write --------===//
//
// Whether memory may change between two accesses of a work-item although it
// executes no store: all work-items execute the same code, so another one may
// have stored to memory that they share. Such stores become visible at
// barriers, fences, atomics, and calls that may contain them.
//
// Passes that forward values through memory have to query these functions.
// Alias analysis does, too (Interface/Optimizer/BarrierModRef.cpp): by itself
// it only models the accesses of a call, not those of other work-items before
// the call returns.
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

/// Whether other work-items may write to \p Pointer. `restrict` alone doesn't
/// exclude that: it is a promise about the pointers of one work-item, but all
/// other work-items have the same pointers.
bool isShared(const Value &Pointer);

/// How other work-items may access shared memory before \p I completes. Mod:
/// their stores become visible here. Ref: they may load what this work-item has
/// stored before.
ModRefInfo getConcurrentModRef(const Instruction &I);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_CONCURRENTWRITES_H
