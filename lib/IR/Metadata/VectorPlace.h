//===- VectorPlace.h - Scalars that make up a vector ------------*- C++ -*-===//
//
// Scalars that were, or will be, the components of a vector get neighbouring
// registers if that costs nothing: one instruction can then compute, store or
// sample all of them. Whoever takes a vector apart marks its components with
// the metadata "combine", which names the vector and the component:
//
//   %x = fadd float %a, %b, !combine !1
//   %y = fadd float %c, %d, !combine !2
//   !0 = distinct !{}
//   !1 = !{!0, i32 0}
//   !2 = !{!0, i32 1}
//
// A mark keeps no value alive, and stock passes that merge two instructions
// drop it. Copies of a loop's body have the same marks once more.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_VECTORPLACE_H
#define KCLC_IR_METADATA_VECTORPLACE_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/Optional.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
class BasicBlock;
class Instruction;
class MDNode;
class Value;

namespace KGPU {

struct VectorPlace {
  const MDNode *Vector;
  unsigned Component;

  /// None for an instruction without a mark, or with one in another form.
  static Optional<VectorPlace> of(const Instruction &I);
  static void remove(Instruction &I);
  /// Lets \p New, which takes the place of \p Old, have its mark.
  static void pass(const Value &Old, Value &New);
  /// Marks those of the components that are instructions, up to four for each
  /// vector of registers.
  static void mark(ArrayRef<Value *> Components);
};

/// The marked instructions of \p Block: for each vector its components, up to
/// four, with a null where there is none.
SmallVector<SmallVector<Instruction *, 4>, 8> findVectors(BasicBlock &Block);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_VECTORPLACE_H
