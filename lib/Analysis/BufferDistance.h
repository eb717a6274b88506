//===- BufferDistance.h - What a pointer adds to its buffer -----*- C++ -*-===//

#ifndef KCLC_ANALYSIS_BUFFERDISTANCE_H
#define KCLC_ANALYSIS_BUFFERDISTANCE_H

#include "llvm/ADT/APInt.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/Optional.h"

namespace llvm {
class DataLayout;
class GetElementPtrInst;
class Instruction;
class Value;

namespace KGPU {

/// The pointer of a load, of a store or of a call that loads a component; null
/// for other instructions.
Value *getAccessedPointer(Instruction &I);

/// A pointer as the sum of another one and of what GEPs add to it.
struct BufferDistance {
  Value *Base;
  /// Indexes, each with the bytes that it counts.
  MapVector<Value *, APInt> Steps;
  int64_t Constant;

  /// None for a long row of GEPs: each access would add up anew what they have
  /// counted on.
  static Optional<BufferDistance> of(Value &Pointer, const DataLayout &DL);
};

/// Whether 32 bits hold the distance of \p GEP from its base. What is read or
/// written lies in a buffer of less than 2 GB, but a program may also compute
/// with addresses of larger ones.
bool isShortDistance(const GetElementPtrInst &GEP);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_BUFFERDISTANCE_H
