//===- MemoryPieces.h - Split unaligned memory accesses ---------*- C++ -*-===//
//
// The GPU accesses memory in units of one, two or four bytes, which have to be
// aligned to their size. Packed structures and LLVM's passes create others.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_MEMORYPIECES_H
#define KCLC_IR_REWRITE_MEMORYPIECES_H

#include "llvm/ADT/SmallVector.h"

namespace llvm {
class IntegerType;
class IRBuilderBase;
class LoadInst;
class StoreInst;
class Value;

namespace KGPU {

/// Emits naturally aligned loads for \p Load. Returns the value as integers of
/// type \p Word, the lowest bits first.
SmallVector<Value *, 4> loadInPieces(IRBuilderBase &B, LoadInst &Load,
                                     IntegerType &Word);

/// Emits naturally aligned stores of \p Words, which have one type, for \p
/// Store.
void storeInPieces(IRBuilderBase &B, StoreInst &Store, ArrayRef<Value *> Words);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_MEMORYPIECES_H
