//===- CopyLoops.h - Loops that copy an array -------------------*- C++ -*-===//
//
// A loop with too many iterations to be replaced by them all, in which a
// private array gets what lies in one piece elsewhere, becomes a copy, if
// nothing else writes the array. Then CopiedArrays can read it in place:
//
//   for (int k = 0; k < 128; ++k)        memcpy(t, g + 5, 512);
//     t[k] = g[k + 5];               =>  ... t[i] ...
//   ... t[i] ...
//
// Arrays that change later had better not: to the passes behind, elements that
// are stored one by one have known values.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_ARRAYS_COPYLOOPS_H
#define KCLC_TRANSFORMS_ARRAYS_COPYLOOPS_H

namespace llvm {
class Pass;

/// Leaves loops that may have become empty.
Pass *createCopyLoopsPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_ARRAYS_COPYLOOPS_H
