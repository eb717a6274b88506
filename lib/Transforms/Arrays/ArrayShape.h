//===- ArrayShape.h - Analyse accesses to a private array -------*- C++ -*-===//
//
// Collects all loads, stores and fills of a private array, with the offset of
// each access from the start of the array. Other passes then replace the array,
// for instance with registers. An offset consists of a constant and variable
// parts, both in bytes:
//
//   int a[64];   a[4 * i + 1]   ->   4 + 16 * i
//
//===----------------------------------------------------------------------===//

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

/// A variable part of an offset: (Variable >> Zeros) * Factor bytes. The shift
/// only removes zeros.
struct VariableOffset {
  WeakTrackingVH Variable; ///< May be loaded from an array that gets replaced.
  int64_t Factor;
  unsigned Zeros; ///< Low bits of the variable that are known to be 0.

  bool operator==(const VariableOffset &Other) const {
    return Variable == Other.Variable && Factor == Other.Factor;
  }
};

/// A load or store, with its offset in bytes: a constant, and variable parts.
struct ArrayAccess {
  Instruction *Access;
  int64_t Constant = 0;
  SmallVector<VariableOffset, 2> Variables;

  Type *getType() const;
};

/// Returns the base that \p Pointer is derived from, and adds the offset
/// between them to \p A.
Value *findBase(Value *Pointer, ArrayAccess &A, const DataLayout &Layout);

/// Emits the index of the element at \p A, for elements of \p ElementSize
/// bytes.
Value *createIndex(IRBuilder<> &B, const ArrayAccess &A, int64_t ElementSize);

/// A memset of a whole variable, or the store of 0 that a short memset becomes.
struct ArrayFill {
  Instruction *Access;
  Value *Byte;
};

/// All users of a variable in private memory.
class ArrayShape {
public:
  /// Returns false if the address escapes, or if there are other accesses than
  /// loads, stores and fills of the whole variable.
  bool collect(AllocaInst &Variable);

  /// Whether all fills write zeros. Also true if there are none.
  bool hasOnlyZeroFills() const;

  SmallVector<ArrayAccess, 16> Accesses;
  SmallVector<ArrayFill, 1> Fills;
  /// The other users, which compute addresses or mark the variable's lifetime.
  /// Each follows its operands.
  SmallVector<Instruction *, 16> Others;

private:
  bool collect(Instruction &Pointer, const ArrayAccess &A,
               const DataLayout &Layout);

  uint64_t Size = 0;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_ARRAYS_ARRAYSHAPE_H
