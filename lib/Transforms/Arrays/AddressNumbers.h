//===- AddressNumbers.h - Instructions for numbers from addresses -*- C++ -*-=//
//
// Constant propagation makes constants of the addresses of variables, and so of
// all that is computed from them. These become instructions again: the passes
// that follow take an instruction with nothing but constants for one that has
// been folded, and give "p != p + 64" a rule that was never meant for it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_ARRAYS_ADDRESSNUMBERS_H
#define KCLC_TRANSFORMS_ARRAYS_ADDRESSNUMBERS_H

namespace llvm {
class FunctionPass;

FunctionPass *createAddressNumbersPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_ARRAYS_ADDRESSNUMBERS_H
