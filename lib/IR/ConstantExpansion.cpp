//===- ConstantExpansion.cpp - Convert constants to instructions ----------===//

#include "IR/ConstantExpansion.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/NoFolder.h"

using namespace llvm;

bool KGPU::ConstantExpansion::run(Instruction &UserInst) {
  auto *Phi = dyn_cast<PHINode>(&UserInst);
  bool Changed = false;
  // Operands that aren't constants, such as instructions and arguments, stay as they are.
  for (Use &Operand : UserInst.operands()) {
    auto *C = dyn_cast<Constant>(Operand);
    if (!C)
      continue;
    // PHI entries of the same block must have the same value.
    Value *New = get(*C, Phi ? *Phi->getIncomingBlock(Operand)->getTerminator()
                             : UserInst);
    // get() returns the constant itself if it isn't to be expanded, so comparing pointers is
    // enough to detect a change.
    Changed |= New != C;
    Operand = New;
  }
  return Changed;
}

Value *KGPU::ConstantExpansion::get(Constant &C, Instruction &InsertPt) {
  if (!ShouldExpand(C))
    return &C;
  // The insertion point is part of the key because an instruction created in one incoming block of
  // a PHI node needn't dominate another block.
  if (Value *Computed = Known.lookup({&InsertPt, &C}))
    return Computed;
  // compute() calls get() for operands and may thereby grow the map. The reference into it must be
  // formed afterwards, which C++17 ensures by evaluating the right side of an assignment first.
  return Known[{&InsertPt, &C}] = compute(C, InsertPt);
}

Value *KGPU::ConstantExpansion::compute(Constant &C, Instruction &InsertPt) {
  if (auto *Expression = dyn_cast<ConstantExpr>(&C)) {
    Instruction *I = Expression->getAsInstruction();
    // Operands are expanded before the instruction is inserted, so that their definitions precede
    // it.
    for (Use &Operand : I->operands())
      Operand = get(*cast<Constant>(Operand), InsertPt);
    I->insertBefore(&InsertPt);
    return I;
  }
  // The default folder would return the constant again.
  IRBuilder<NoFolder> B(&InsertPt);
  Value *Result = UndefValue::get(C.getType());
  for (unsigned N = 0; N < C.getNumOperands(); ++N) {
    Value *Part = get(*cast<Constant>(C.getOperand(N)), InsertPt);
    Result = C.getType()->isVectorTy()
                 ? B.CreateInsertElement(Result, Part, B.getInt32(N))
                 : B.CreateInsertValue(Result, Part, N);
  }
  return Result;
}
