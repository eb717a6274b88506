//===- Words.h - Values as words of 32 bits ---------------------*- C++ -*-===//
//
// Registers hold 32 bits, and many instructions know nothing else. What they
// move may be of any type.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_WORDS_H
#define KCLC_IR_REWRITE_WORDS_H

#include "llvm/IR/IRBuilder.h"

namespace llvm {
namespace KGPU {

/// How many words splitIntoWords() makes of a value of type \p T, unless it
/// keeps halves.
unsigned countWords(const DataLayout &Layout, Type *T);
/// Each element of \p V takes as many words as it needs; those of 16 bits
/// may stay as they are.
SmallVector<Value *, 2> splitIntoWords(IRBuilder<> &B, Value *V,
                                       bool KeepHalves = false);
/// The value of type \p T that has been split into \p Words.
Value *joinWords(IRBuilder<> &B, ArrayRef<Value *> Words, Type *T);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_WORDS_H
