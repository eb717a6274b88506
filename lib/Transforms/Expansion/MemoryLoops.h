//===- MemoryLoops.h - Copies and fills that take a loop --------*- C++ -*-===//
//
// Selection writes a copy or a fill as one access after the other. This takes a
// loop instead where nobody knows how many they are, or where they are so many
// that code and compile time would suffer.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_EXPANSION_MEMORYLOOPS_H
#define KCLC_TRANSFORMS_EXPANSION_MEMORYLOOPS_H

namespace llvm {
class FunctionPass;

/// Leaves short copies and fills of known length to selection.
FunctionPass *createMemoryLoopsPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_EXPANSION_MEMORYLOOPS_H
