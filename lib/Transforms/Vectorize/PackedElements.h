//===- PackedElements.h - Elements smaller than a byte ----------*- C++ -*-===//
//
// Where a program asks for a few bits of a long vector's element, instruction
// combining makes one element of a vector of i4 of them. Vector combining then
// reads that element by its number, as if it had a byte of its own.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_VECTORIZE_PACKEDELEMENTS_H
#define KCLC_TRANSFORMS_VECTORIZE_PACKEDELEMENTS_H

namespace llvm {
class FunctionPass;

/// Makes such vectors that come from memory vectors of bytes, and takes the
/// elements out of those.
FunctionPass *createPackedElementsPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_VECTORIZE_PACKEDELEMENTS_H
