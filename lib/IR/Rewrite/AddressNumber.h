//===- AddressNumber.h - The address of a variable in arithmetic ----------===//
//
// LLVM makes constant expressions of what is computed from such an address, and
// an expression has all those before it as its parts. Programs read each step
// of a hash twice: nobody gets to the end of that. So these numbers are
// computed by instructions, from the front end on.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_ADDRESSNUMBER_H
#define KCLC_IR_REWRITE_ADDRESSNUMBER_H

#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"

namespace llvm {
class Function;

namespace KGPU {

/// Whether \p V is an expression for what only the linked program knows, other
/// than a place in a variable.
inline bool dependsOnAddress(const Value &V) {
  const auto *C = dyn_cast<Constant>(&V);
  if (!C || C->getType()->isAggregateType())
    return false;
  const auto *Expression = dyn_cast<ConstantExpr>(C);
  if (C->getType()->isPtrOrPtrVectorTy())
    return Expression && Expression->getOpcode() == Instruction::Select;
  return Expression || C->containsConstantExpression();
}

/// Null for such a \p Result of folding: the instruction stays.
template <typename T> T *unlessOfAddress(T *Result) {
  return Result && dependsOnAddress(*Result) ? nullptr : Result;
}

/// Turns such expressions into instructions in front of those that read them.
/// Whether there were any.
bool computeAddressNumbers(Function &F);

/// The address in \p Pointer as an integer of type \p Ty. For a variable, too,
/// this is an instruction: from the constant that the builder prefers it would
/// make constants of all that follows, as expressions that nobody takes apart.
inline Value *createAddressNumber(IRBuilderBase &B, Value *Pointer, Type *Ty) {
  Value *Number = B.CreatePtrToInt(Pointer, Ty);
  auto *Expression = dyn_cast<ConstantExpr>(Number);
  return Expression ? B.Insert(Expression->getAsInstruction()) : Number;
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_ADDRESSNUMBER_H
