//===- VectorComponent.h - Hints for consecutive registers ------*- C++ -*-===//
//
// Scalars that are the components of a vector get consecutive registers if that
// costs nothing: one instruction can then compute, store or sample all of them.
// Passes that split vectors mark the components with the metadata "combine",
// which identifies the vector and the component:
//
//   %x = fadd float %a, %b, !combine !1
//   %y = fadd float %c, %d, !combine !2
//   !0 = distinct !{}
//   !1 = !{!0, i32 0}
//   !2 = !{!0, i32 1}
//
// The metadata keeps no value alive, and LLVM's passes drop it when they merge
// instructions. Copies of a loop body share the same metadata.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_VECTORCOMPONENT_H
#define KCLC_IR_METADATA_VECTORCOMPONENT_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/Optional.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
class BasicBlock;
class Instruction;
class MDNode;
class Value;

namespace KGPU {

struct VectorComponent {
  const MDNode *Vector;
  unsigned Component;

  /// Returns None if \p I has no such metadata, or it is malformed.
  static Optional<VectorComponent> of(const Instruction &I);
  static void remove(Instruction &I);
  /// Copies the metadata of \p Old to its replacement \p New.
  static void pass(const Value &Old, Value &New);
  /// Marks all \p Components that are instructions, in vectors of up to four.
  static void mark(ArrayRef<Value *> Components);
};

/// Returns the marked instructions of \p Block: for each vector up to four
/// components, null if one is missing.
SmallVector<SmallVector<Instruction *, 4>, 8> findVectors(BasicBlock &Block);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_VECTORCOMPONENT_H
