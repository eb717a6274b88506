//===- ArrayCopies.h - Private arrays that hold a copy ----------*- C++ -*-===//
//
// Programs copy arrays and structures as a whole, or element by element in a
// loop, of which unrolling makes a run of loads and stores. Both leave the
// same: a variable that holds what other memory held.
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

/// What fills all of a variable from one place.
struct ArrayCopy {
  Value *Source;
  Align SourceAlign;
  Instruction *First, *Last;            ///< both in one block
  SmallVector<Instruction *, 1> Writes; ///< of the variable
};

/// Whether the stores among \p Accesses fill so many \p Bytes, from place 0 on,
/// with what lies in one piece elsewhere.
bool holdCopy(ArrayRef<ArrayAccess> Accesses, uint64_t Bytes,
              const DataLayout &Layout);

/// A private variable, and all that is done to it.
class CopiedArray {
public:
  explicit CopiedArray(AllocaInst &Variable) : Variable(&Variable) {}

  /// Whether copies fill all of it, from one kind of memory, and only loads use
  /// it otherwise.
  bool find(const DominatorTree &Tree);
  unsigned getSourceSpace() const;

  AllocaInst *Variable;
  SmallVector<ArrayCopy, 2> Copies;
  SmallVector<LoadInst *, 16> Loads;
  SmallVector<Instruction *, 16> Others; ///< each behind its own operand

private:
  bool findWholeCopies(Instruction &Pointer, unsigned Steps = 0);
  bool findRun(const DominatorTree &Tree);
  bool isReadable(unsigned Space) const;
  bool isWholeCopy(const MemCpyInst &Copy, const Use &Pointer) const;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_ARRAYS_ARRAYCOPIES_H
