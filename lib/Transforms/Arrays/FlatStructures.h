//===- FlatStructures.h - Structures accessed as flat memory ----*- C++ -*-===//
//
// A program may cast the address of a structure, and then access all of it by
// one variable index:
//
//   struct { float m[4], b[4]; } s;   float *p = (float *)&s;   p[i]
//
// InstCombine replaces the cast with the address of the first member, so that
// p[i] looks like s.m[i]. Before that, a pass records the types of such
// structures, and of those with several arrays of the same type if the program
// keeps the address of one:
//
//   struct { float x[4], y[4]; } rows;   float *p = rows.x;   p[4 * j + i]
//
// An index into an array in any other structure remains in that array.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_ARRAYS_FLATSTRUCTURES_H
#define KCLC_TRANSFORMS_ARRAYS_FLATSTRUCTURES_H

#include "llvm/ADT/SmallPtrSet.h"

namespace llvm {
class Module;
class StructType;

namespace KGPU {

/// Records all structures of \p M, unless it was compiled with a record of
/// them: another front end may have replaced the casts before.
void recordUnknownStructures(Module &M);

/// The structures of a module that the program accesses as flat memory.
class FlatStructures {
public:
  explicit FlatStructures(const Module &M);
  bool contain(const StructType &Ty) const;

private:
  SmallPtrSet<const StructType *, 4> Types;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_ARRAYS_FLATSTRUCTURES_H
