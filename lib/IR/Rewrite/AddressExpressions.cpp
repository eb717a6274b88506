//===- AddressExpressions.cpp - Keep address arithmetic in instructions ---===//

#include "IR/Rewrite/AddressExpressions.h"
#include "IR/ConstantExpansion.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

bool KGPU::expandAddressArithmetic(Function &F) {
  SmallVector<Instruction *, 8> Users;
  for (Instruction &I : instructions(F))
    if (any_of(I.operand_values(),
               [](const Value *V) { return dependsOnAddress(*V); }))
      Users.push_back(&I);
  for (Instruction *UserInst : Users)
    ConstantExpansion(dependsOnAddress).run(*UserInst);
  return !Users.empty();
}
