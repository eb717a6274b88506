//===- ScalarSizeReduction.h - Small numbers in small types (narrowing) ---===//
//
// A division of 16 bits takes a fraction of the steps that one of 32 takes.
// Where the ranges of a group of values show that they fit into fewer bits, and
// the conversions at its borders cost less than that saves, the group is
// computed there. What programs compute of bytes to store bytes again needs no
// conversion at all then, as the filters of images do.
//
//   %x = zext i16 %a to i32      %y = zext i8 %b to i16
//   %y = zext i8 %b to i32   =>  %r = udiv i16 %a, %y
//   %q = udiv i32 %x, %y         %q = zext i16 %r to i32
//
// Without this, some kernels that divide short numbers take 8 to 30 % longer.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_SCALARSIZEREDUCTION_H
#define KCLC_TRANSFORMS_SCALAR_SCALARSIZEREDUCTION_H

namespace llvm {
class FunctionPass;

FunctionPass *createScalarSizeReductionPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_SCALARSIZEREDUCTION_H
