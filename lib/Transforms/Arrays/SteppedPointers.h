//===- SteppedPointers.h - Steps that SROA must not follow ------*- C++ -*-===//
//
// A pointer into a private array may take one of two steps, again and again:
// "if (x & 1) p += 3; else p++;". To find out where it leads, SROA moves each
// step of a constant size to both pointers between which the last step chose,
// and copies the choice. With some steps that lets the array leave memory. With
// dozens nothing comes of it but code that grows with their cube.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_ARRAYS_STEPPEDPOINTERS_H
#define KCLC_TRANSFORMS_ARRAYS_STEPPEDPOINTERS_H

namespace llvm {
class FunctionPass;

/// Makes such steps look as if their sizes were unknown. Has to come right in
/// front of SROA.
FunctionPass *createHideStepsPass();

/// Shows the sizes again. Has to come right behind SROA.
FunctionPass *createShowStepsPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_ARRAYS_STEPPEDPOINTERS_H
