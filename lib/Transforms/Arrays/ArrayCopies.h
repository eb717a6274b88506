//===- ArrayCopies.h - Find private arrays that are copies ------*- C++ -*-===//
//
// Finds private variables that only contain a copy of other memory, so that
// ArrayCopyPropagation.cpp can read that memory instead. Programs copy arrays
// and structures by memcpy, or element by element in a loop, which the unroller
// turns into a sequence of loads and stores. This file recognises both.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_ARRAYS_ARRAYCOPIES_H
#define KCLC_TRANSFORMS_ARRAYS_ARRAYCOPIES_H

#include "Transforms/Arrays/ArrayShape.h"
#include "llvm/Support/Alignment.h"

namespace llvm {
class DominatorTree;
class LoadInst;
class MemCpyInst;
class Use;

namespace KGPU {

/// A copy of consecutive memory that initialises all of a variable.
struct ArrayCopy {
  Value *Source;
  Align SourceAlign;
  Instruction *First, *Last; ///< The range of the copy, in one block.
  /// The memcpy, or the stores to the variable.
  SmallVector<Instruction *, 1> Writes;
};

/// True only if the stores among \p Accesses fill \p Bytes bytes from offset 0
/// on with a copy of consecutive memory.
bool isElementwiseCopy(ArrayRef<ArrayAccess> Accesses, uint64_t Bytes,
                       const DataLayout &Layout);

/// A private variable with all its users.
class CopiedArray {
public:
  explicit CopiedArray(AllocaInst &Variable) : Variable(&Variable) {}

  /// True only if the variable is initialised by complete copies, from one
  /// address space, and otherwise only loaded.
  bool analyze(const DominatorTree &Tree);
  unsigned getSourceSpace() const;

  AllocaInst *Variable;
  SmallVector<ArrayCopy, 2> Copies;
  SmallVector<LoadInst *, 16> Loads;
  /// The other users, which compute addresses or mark the variable's lifetime.
  /// Each follows its operands, except for PHIs.
  SmallVector<Instruction *, 16> Others;

private:
  bool collectUsers(Instruction &Pointer, unsigned Depth = 0);
  bool findElementCopies(const DominatorTree &Tree);
  bool canClonePhis(const DominatorTree &Tree) const;
  bool isSupportedSource(unsigned Space) const;
  bool isCompleteCopy(const MemCpyInst &Copy, const Use &Pointer) const;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_ARRAYS_ARRAYCOPIES_H
