//===- AddressNumber.cpp - The address of a variable in arithmetic --------===//

#include "IR/Rewrite/AddressNumber.h"
#include "IR/ConstantExpansion.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

bool KGPU::computeAddressNumbers(Function &F) {
  SmallVector<Instruction *, 8> Readers;
  for (Instruction &I : instructions(F))
    if (any_of(I.operand_values(),
               [](const Value *V) { return dependsOnAddress(*V); }))
      Readers.push_back(&I);
  for (Instruction *Reader : Readers)
    ConstantExpansion(dependsOnAddress).run(*Reader);
  return !Readers.empty();
}
