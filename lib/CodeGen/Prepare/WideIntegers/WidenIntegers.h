//===- WidenIntegers.h - Promote integers of unsupported widths -*- C++ -*-===//
//
// LLVM's passes create integers of any width. For example, the sum of an
// induction variable over all iterations is a product that needs 33 bits. This
// promotes them to the next width that the GPU has or that
// EmulateWideIntegers.cpp can expand.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_WIDEINTEGERS_WIDENINTEGERS_H
#define KCLC_CODEGEN_PREPARE_WIDEINTEGERS_WIDENINTEGERS_H

namespace llvm {
class Function;
class Type;

namespace KGPU {
/// Whether \p T is an integer, other than i1, that has to be promoted. Its
/// width is neither 8, 16, 32, 64 nor a larger multiple of 32.
bool needsPromotion(const Type *T);

/// Promotes scalar integers of unsupported widths in \p F. Returns true if
/// there are any.
bool widenIntegers(Function &F);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_WIDEINTEGERS_WIDENINTEGERS_H
