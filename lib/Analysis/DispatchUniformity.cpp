//===- DispatchUniformity.cpp - Values uniform across a dispatch ----------===//

#include "Analysis/DispatchUniformity.h"
#include "Analysis/UniformitySources.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;
using namespace llvm::KGPU;

SetVector<Instruction *> KGPU::findDispatchUniformValues(Function &Kernel) {
  SetVector<Instruction *> Found;
  for (BasicBlock *Block : ReversePostOrderTraversal<Function *>(&Kernel))
    for (Instruction &I : *Block)
      if (!I.isTerminator() && !isa<PHINode>(I) &&
          getSharing(I) == Sharing::Operands &&
          all_of(I.operands(), [&](const Use &Operand) {
            auto *Value = dyn_cast<Instruction>(Operand);
            return !Value || Found.contains(Value);
          }))
        Found.insert(&I);
  return Found;
}
