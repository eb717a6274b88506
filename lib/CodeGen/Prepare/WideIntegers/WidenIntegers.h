//===- WidenIntegers.h - Integers of widths that the GPU lacks --*- C++ -*-===//
//
// LLVM's passes make integers of any width: the sum of a loop's counter, for
// instance, is a product that needs 33 bits.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_WIDEINTEGERS_WIDENINTEGERS_H
#define KCLC_CODEGEN_PREPARE_WIDEINTEGERS_WIDENINTEGERS_H

namespace llvm {
class Function;
class Type;

namespace KGPU {
/// Neither a truth value nor an integer that fills whole registers.
bool isOddInteger(const Type *T);

/// Gives scalars the next width that the GPU has or that can be emulated.
bool widenIntegers(Function &F);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_WIDEINTEGERS_WIDENINTEGERS_H
