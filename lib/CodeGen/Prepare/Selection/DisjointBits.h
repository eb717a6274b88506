//===- DisjointBits.h - Check that values have no common bits ---*- C++ -*-===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_DISJOINTBITS_H
#define KCLC_CODEGEN_PREPARE_SELECTION_DISJOINTBITS_H

namespace llvm {
class DataLayout;
class Value;

namespace KGPU {

/// Whether no bit can be set in both \p A and \p B, so that their sum is the
/// same as A | B. Matches rotations first: LLVM's haveNoCommonBitsSet analyses
/// the rotated value, which in a hash depends on everything before it.
bool haveDisjointBits(const Value *A, const Value *B, const DataLayout &DL);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_DISJOINTBITS_H
