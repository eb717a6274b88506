//===- ArrayShape.h - Where a private array is accessed ---------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_ARRAYS_ARRAYSHAPE_H
#define KCLC_TRANSFORMS_ARRAYS_ARRAYSHAPE_H

#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/ValueHandle.h"

namespace llvm {
class AllocaInst;
class DataLayout;
class Instruction;
class Type;
class Value;

namespace KGPU {

/// Bytes that depend on a variable.
struct VariableOffset {
  WeakTrackingVH Variable; ///< may be read from an array that gets replaced
  int64_t Factor; ///< of the variable without its lowest bits, which are 0
  unsigned Zeros; ///< the number of those

  bool operator==(const VariableOffset &Other) const {
    return Variable == Other.Variable && Factor == Other.Factor;
  }
};

/// A load or a store at a constant place, or beyond it.
struct ArrayAccess {
  Instruction *Access;
  int64_t Constant = 0;
  SmallVector<VariableOffset, 2> Variables;

  Type *getType() const;
};

/// Goes up to what \p Pointer was made from, and adds the way to \p Place.
Value *findBase(Value *Pointer, ArrayAccess &Place, const DataLayout &Layout);

/// The number of the element at \p Place, where each takes \p ElementSize
/// bytes.
Value *createIndex(IRBuilder<> &B, const ArrayAccess &Place,
                   int64_t ElementSize);

/// Writes the same to each byte of a variable.
struct ArrayFill {
  Instruction *Access;
  Value *Byte;
};

/// All that is done to a variable in private memory.
class ArrayShape {
public:
  /// False if somebody else may know its address, or if part of it is copied.
  bool collect(AllocaInst &Variable);

  /// Whether all of the fills write zeros.
  bool beginsWithZeros() const;

  SmallVector<ArrayAccess, 16> Accesses;
  SmallVector<ArrayFill, 1> Fills;
  SmallVector<Instruction *, 16> Others; ///< each behind its own operand

private:
  bool collect(Instruction &Pointer, const ArrayAccess &Place,
               const DataLayout &Layout);

  uint64_t Size = 0;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_ARRAYS_ARRAYSHAPE_H
