//===- AddressNumber.cpp - The address of a variable in arithmetic --------===//

#include "IR/Rewrite/AddressNumber.h"
#include "IR/ConstantSteps.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;

void KGPU::computeAddressNumbers(Module &M) {
  SmallVector<Instruction *, 8> Readers;
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (any_of(I.operand_values(),
                 [](const Value *V) { return dependsOnAddress(*V); }))
        Readers.push_back(&I);
  for (Instruction *Reader : Readers)
    ConstantSteps(dependsOnAddress).run(*Reader);
}
