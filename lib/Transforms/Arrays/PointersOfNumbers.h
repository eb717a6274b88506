//===- PointersOfNumbers.h - Generic pointers to nothing --------*- C++ -*-===//
//
// A function may return (Node *)-1 for an error, and its caller ask for that,
// or by "(size_t)p >= (size_t)-4095". Where the other pointers turn out to lead
// to local memory, LLVM would take such a constant for a place there, too.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_ARRAYS_POINTERSOFNUMBERS_H
#define KCLC_TRANSFORMS_ARRAYS_POINTERSOFNUMBERS_H

namespace llvm {
class FunctionPass;

/// Lets instructions make generic pointers of numbers: those stay generic. Has
/// to come right in front of who looks for the memory that pointers lead to.
FunctionPass *createPointersOfNumbersPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_ARRAYS_POINTERSOFNUMBERS_H
