//===- PartedArrays.h - An array for each member ----------------*- C++ -*-===//
//
// A private array of structures becomes an array for each member, and one of
// which only every fourth element is used, or only some in the middle, becomes
// shorter. Members at known places then live in registers, copied ones are read
// where they come from, and shorter arrays fit into local memory.
//
//   %a = alloca [8 x { i32, i32 }]       %x = alloca [8 x i32]
//   %p = getelementptr %a, 0, %i, 0  =>  %y = alloca [8 x i32]
//   %q = getelementptr %a, 0, 2, 1       %p = getelementptr %x, 0, %i
//                                        %q = getelementptr %y, 0, 2
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_ARRAYS_PARTEDARRAYS_H
#define KCLC_TRANSFORMS_ARRAYS_PARTEDARRAYS_H

namespace llvm {
class FunctionPass;

FunctionPass *createPartedArraysPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_ARRAYS_PARTEDARRAYS_H
