//===- PointerCompares.h - Generic pointers beside numbers ------*- C++ -*-===//
//
// "(size_t)p >= (size_t)-4095" asks for errors. Instruction combining compares
// the pointers instead, the number as one of no object. Where p turns out to
// lead to local memory, that number would be taken for a place there, too.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_ARRAYS_POINTERCOMPARES_H
#define KCLC_TRANSFORMS_ARRAYS_POINTERCOMPARES_H

namespace llvm {
class FunctionPass;

/// Compares the numbers of generic pointers where one of them is just a number.
/// Has to come right in front of who looks for the memory that they lead to.
FunctionPass *createPointerComparesPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_ARRAYS_POINTERCOMPARES_H
