//===- IndexOverflow.h - Overflow in index arithmetic -----------*- C++ -*-===//
//
// An index may overflow and still be valid: with x = 0x55555555, the element
// p[(int)(x * 3)] is p[-1]. Splitting such an index into its terms would give
// another address.
//
// Passes that split or compare indexes have to query canOverflow for each
// operation in them.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_INDEXOVERFLOW_H
#define KCLC_ANALYSIS_INDEXOVERFLOW_H

namespace llvm {
class DataLayout;
class Value;

namespace KGPU {

/// Whether \p V is an add, subtract, multiply or shift that can overflow in \p
/// Bits, the width of an address. Doesn't look at its operands.
bool canOverflow(const Value &V, unsigned Bits, const DataLayout &DL);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_INDEXOVERFLOW_H
