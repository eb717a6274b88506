//===- IndexOverflow.h - Indexes that lead back into an object --*- C++ -*-===//
//
// Sums and products in an index may overflow, and mostly nobody has to care:
// the element would lie outside of any object. The exceptions come back into
// the object: with x of 0x55555555, p[(int)(x * 3)] is p[-1]. There the terms
// don't tell where the element is, nor its sign, nor its distance from others.
//
// All who take an index apart ask here whether they may.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_INDEXOVERFLOW_H
#define KCLC_ANALYSIS_INDEXOVERFLOW_H

namespace llvm {
class CallInst;
class DataLayout;
class Value;

namespace KGPU {

/// Whether \p V is a number of work-items or groups, or of one of them. Those
/// of vertex shaders are vertices and instances.
bool isWorkItemCount(const Value &V);

/// Whether \p V, a term of an index, is a sum, a difference, a product or a
/// shift that can overflow \p Bits and still lead to an element that exists.
/// Asks about this operation alone, not about its operands. \p Bits is the
/// width of an address, if that is less than the type has.
bool canLeadBack(const Value &V, unsigned Bits, const DataLayout &DL);
inline bool canLeadBack(const Value &V, const DataLayout &DL) {
  return canLeadBack(V, 64, DL);
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_INDEXOVERFLOW_H
