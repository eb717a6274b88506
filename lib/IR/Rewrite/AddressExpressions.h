//===- AddressExpressions.h - Keep address arithmetic in instructions -----===//
//
// LLVM folds arithmetic with the address of a global into constant expressions.
// Each contains those before it, and is traversed for every use. With a hash,
// whose steps use the previous one twice, that takes exponential time. So such
// arithmetic consists of instructions from the front end on:
//
//   add i64 ptrtoint (i8* @a to i64), 1   ->   %1 = ptrtoint i8* @a to i64
//                                              %2 = add i64 %1, 1
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_ADDRESSEXPRESSIONS_H
#define KCLC_IR_REWRITE_ADDRESSEXPRESSIONS_H

#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"

namespace llvm {
class Function;

namespace KGPU {

/// Whether \p V is a constant expression whose value is only known after
/// linking. Pointers into a global don't count.
inline bool dependsOnAddress(const Value &V) {
  const auto *C = dyn_cast<Constant>(&V);
  if (!C || C->getType()->isAggregateType())
    return false;
  const auto *Expression = dyn_cast<ConstantExpr>(C);
  if (C->getType()->isPtrOrPtrVectorTy())
    return Expression && Expression->getOpcode() == Instruction::Select;
  return Expression || C->containsConstantExpression();
}

/// Discards such a \p Result of constant folding, so that the instruction is
/// kept.
template <typename T> T *discardIfAddress(T *Result) {
  return Result && dependsOnAddress(*Result) ? nullptr : Result;
}

/// Expands such constant operands to instructions before their users. Returns
/// whether there were any.
bool expandAddressArithmetic(Function &F);

/// Emits a ptrtoint instruction, also for a global. The builder would return a
/// constant expression, and fold all arithmetic with it.
inline Value *createAddressCast(IRBuilderBase &B, Value *Pointer, Type *Ty) {
  Value *Number = B.CreatePtrToInt(Pointer, Ty);
  auto *Expression = dyn_cast<ConstantExpr>(Number);
  return Expression ? B.Insert(Expression->getAsInstruction()) : Number;
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_ADDRESSEXPRESSIONS_H
