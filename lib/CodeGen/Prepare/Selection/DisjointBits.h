//===- DisjointBits.h - Numbers whose sum is their union --------*- C++ -*-===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_DISJOINTBITS_H
#define KCLC_CODEGEN_PREPARE_SELECTION_DISJOINTBITS_H

namespace llvm {
class DataLayout;
class Value;

namespace KGPU {

/// Whether no bit can be set in both \p A and \p B. Sees the halves of a
/// rotation at once: LLVM first asks what is known of the number that turns,
/// which in a hash is all that was computed before.
bool haveDisjointBits(const Value *A, const Value *B, const DataLayout &DL);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_DISJOINTBITS_H
