//===- MemoryPieces.h - Accesses of any size and alignment ------*- C++ -*-===//
//
// The GPU reaches one, two or four bytes at once, at multiples of that size.
// Packed structures and LLVM's passes know no such limit.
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

/// What \p Load reads, in integers of type \p Word from the lowest bits on.
/// Every access keeps to the alignment that the load promises.
SmallVector<Value *, 4> loadInPieces(IRBuilderBase &B, LoadInst &Load,
                                     IntegerType &Word);

/// Writes \p Words, all of one type, where \p Store would.
void storeInPieces(IRBuilderBase &B, StoreInst &Store, ArrayRef<Value *> Words);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_MEMORYPIECES_H
