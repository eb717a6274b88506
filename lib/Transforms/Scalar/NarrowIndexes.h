//===- NarrowIndexes.h - Indexes that wrap in few bits ----------*- C++ -*-===//
//
// LLVM takes constants out of indexes, and trusts in two things that only hold
// for wide ones: a sum that doesn't overflow still doesn't when it is cut, and
// one that does would lead out of the object.
//
//   a[(char)(x + 5)]   !=   (a + 5)[(char)x]
//
// A freeze keeps such sums whole until the IR is normalised.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_NARROWINDEXES_H
#define KCLC_TRANSFORMS_SCALAR_NARROWINDEXES_H

namespace llvm {
class FunctionPass;

FunctionPass *createNarrowIndexesPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_NARROWINDEXES_H
