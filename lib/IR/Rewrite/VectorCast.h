//===- VectorCast.h - Vectors seen with other elements ----------*- C++ -*-===//

#ifndef KCLC_IR_REWRITE_VECTORCAST_H
#define KCLC_IR_REWRITE_VECTORCAST_H

namespace llvm {
class Instruction;
class Type;
class Value;

namespace KGPU {

/// The bits of \p Source as a vector of \p Element; \p Source itself if it is
/// one. A cast of a value that is no constant stands before \p InsertBefore.
Value *castToVectorOf(Type *Element, Value *Source, Instruction *InsertBefore);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_VECTORCAST_H
