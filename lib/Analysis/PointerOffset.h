//===- PointerOffset.h - Pointers as base plus offset -----------*- C++ -*-===//
//
// Splits the address of an access into a base pointer and an offset in bytes,
// over several GEPs. Other passes compare the offsets of accesses with the same
// base:
//
//   %p = getelementptr i32, %a, %i
//   %q = getelementptr i32, %p, 3       ->   base %a, offset 4 * %i + 12
//
// Also finds out whether the offset of a GEP fits into 32 bits, which makes
// 64-bit address arithmetic cheaper.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_POINTEROFFSET_H
#define KCLC_ANALYSIS_POINTEROFFSET_H

#include "llvm/ADT/APInt.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/Optional.h"

namespace llvm {
class DataLayout;
class GetElementPtrInst;
class Instruction;
class Value;

namespace KGPU {

/// The pointer operand of a load, a store or a call that loads one component.
/// Returns null for other instructions.
Value *getAccessedPointer(Instruction &I);

/// A pointer as Base + the sum of all (index * scale) + Constant.
struct PointerOffset {
  Value *Base;
  /// The scale of each index, in bytes.
  MapVector<Value *, APInt> Steps;
  int64_t Constant;

  /// Returns None if the pointer has more than eight variable indexes, since
  /// long chains of GEPs would take quadratic time.
  static Optional<PointerOffset> of(Value &Pointer, const DataLayout &DL);
};

/// Whether the offset of \p GEP from its base fits into 32 bits. Buffers have
/// at most 4 GB, so that is usually true if the result is only used to access
/// memory. Programs may also do arithmetic with pointers beyond that range.
bool hasNarrowOffset(const GetElementPtrInst &GEP);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_POINTEROFFSET_H
