//===- AddressNumber.h - The address of a variable in arithmetic ----------===//

#ifndef KCLC_IR_REWRITE_ADDRESSNUMBER_H
#define KCLC_IR_REWRITE_ADDRESSNUMBER_H

#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"

namespace llvm {
namespace KGPU {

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
