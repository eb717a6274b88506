//===- IntegerExpansion.h - Integers that instructions lack -----*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_EXPANSION_INTEGEREXPANSION_H
#define KCLC_TRANSFORMS_EXPANSION_INTEGEREXPANSION_H

namespace llvm {
class FunctionPass;

/// Selection knows bit fields of words, sub-group arithmetic of 16 bits and
/// more, and dot products as far as the chip computes them. This pass makes
/// the others out of them.
FunctionPass *createIntegerExpansionPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_EXPANSION_INTEGEREXPANSION_H
