//===- Words.h - Split values into 32-bit words -----------------*- C++ -*-===//
//
// Full registers have 32 bits, and so do the operands of many instructions that
// should move values of any type.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_WORDS_H
#define KCLC_IR_REWRITE_WORDS_H

#include "llvm/IR/IRBuilder.h"

namespace llvm {
namespace KGPU {

/// Returns the number of words that splitIntoWords() returns for type \p T,
/// without KeepHalves.
unsigned countWords(const DataLayout &Layout, Type *T);
/// Splits each element of \p V into words of 32 bits. With \p KeepHalves,
/// 16-bit elements remain 16-bit integers.
SmallVector<Value *, 2> splitIntoWords(IRBuilder<> &B, Value *V,
                                       bool KeepHalves = false);
/// Rebuilds a value of type \p T from the result of splitIntoWords().
Value *joinWords(IRBuilder<> &B, ArrayRef<Value *> Words, Type *T);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_WORDS_H
