//===- CopyRuns.h - Arrays that are copied one by one -----------*- C++ -*-===//
//
// Programs copy arrays in loops, of which unrolling makes runs of loads and
// stores. As one copy they can go, like those of structures: the array is read
// where it came from. -array-copy-elision asks for it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_ARRAYS_COPYRUNS_H
#define KCLC_TRANSFORMS_ARRAYS_COPYRUNS_H

namespace llvm {
class FunctionPass;

/// Belongs in front of CopiedArrays. Null where nobody asks for it.
FunctionPass *createCopyRunsPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_ARRAYS_COPYRUNS_H
