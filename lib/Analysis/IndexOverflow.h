//===- IndexOverflow.h - Sums in an index that overflow ---------*- C++ -*-===//
//
// Sums and products in an index may overflow and still lead to an element: with
// x of 0x55555555, p[(int)(x * 3)] is p[-1]. Then the terms don't tell where it
// is, nor its distance from others.
//
// All who take an index apart ask here whether they may.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_INDEXOVERFLOW_H
#define KCLC_ANALYSIS_INDEXOVERFLOW_H

namespace llvm {
class DataLayout;
class Value;

namespace KGPU {

/// Whether \p V, a term of an index, is a sum, a difference, a product or a
/// shift that can overflow \p Bits, the width of an address. Asks about this
/// operation alone, not about its operands.
bool canOverflow(const Value &V, unsigned Bits, const DataLayout &DL);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_INDEXOVERFLOW_H
