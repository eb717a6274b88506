//===- ConstantExpansion.cpp - Instructions in place of constants ---------===//

#include "IR/ConstantExpansion.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/NoFolder.h"

using namespace llvm;

bool KGPU::ConstantExpansion::run(Instruction &Reader) {
  auto *Phi = dyn_cast<PHINode>(&Reader);
  bool Changed = false;
  for (Use &Operand : Reader.operands()) {
    auto *C = dyn_cast<Constant>(Operand);
    if (!C)
      continue;
    // A block that comes in twice must bring the same value.
    Value *New = get(*C, Phi ? *Phi->getIncomingBlock(Operand)->getTerminator()
                             : Reader);
    Changed |= New != C;
    Operand = New;
  }
  return Changed;
}

Value *KGPU::ConstantExpansion::get(Constant &C, Instruction &Place) {
  if (!IsWanted(C))
    return &C;
  if (Value *Computed = Known.lookup({&Place, &C}))
    return Computed;
  return Known[{&Place, &C}] = compute(C, Place);
}

Value *KGPU::ConstantExpansion::compute(Constant &C, Instruction &Place) {
  if (auto *Expression = dyn_cast<ConstantExpr>(&C)) {
    Instruction *I = Expression->getAsInstruction();
    for (Use &Operand : I->operands())
      Operand = get(*cast<Constant>(Operand), Place);
    I->insertBefore(&Place);
    return I;
  }
  // The usual one would build the same constant again.
  IRBuilder<NoFolder> B(&Place);
  Value *Result = UndefValue::get(C.getType());
  for (unsigned N = 0; N < C.getNumOperands(); ++N) {
    Value *Part = get(*cast<Constant>(C.getOperand(N)), Place);
    Result = C.getType()->isVectorTy()
                 ? B.CreateInsertElement(Result, Part, B.getInt32(N))
                 : B.CreateInsertValue(Result, Part, N);
  }
  return Result;
}
