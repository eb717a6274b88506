//===- BiasedBases.h - Places in front of kernels' buffers ------*- C++ -*-===//
//
// A pointer argument of 64 bits may lead into the middle of a buffer, and a
// kernel may access what lies in front. Such accesses count from further up, as
// indexes have no sign. The preamble can leave that place in constant
// registers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_BIASEDBASES_H
#define KCLC_IR_METADATA_BIASEDBASES_H

#include "llvm/IR/IRBuilder.h"

namespace llvm {
class Argument;
class GlobalVariable;

namespace KGPU {

/// How many bytes an access can lie in front of its pointer. Of the 4 GB that a
/// register counts, the others are left for what lies behind.
constexpr int64_t BytesInFront = int64_t(1) << 30;

/// The place that accesses of \p Buffer count from, as a number.
Value *createFarStart(Value &Buffer, IRBuilderBase &B);
/// The argument whose far start \p V is, or null.
const Argument *getFarBuffer(const Value &V);

/// Notes which constant registers hold the words of the far start of \p Buffer.
void setFarStartWords(const Argument &Buffer, ArrayRef<GlobalVariable *> Words);
/// None if there are no such registers.
SmallVector<GlobalVariable *, 2> getFarStartWords(const Argument &Buffer);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_BIASEDBASES_H
