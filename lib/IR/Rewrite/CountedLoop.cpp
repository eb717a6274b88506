//===- CountedLoop.cpp - Insert a counted loop ----------------------------===//

#include "IR/Rewrite/CountedLoop.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

Value *KGPU::startCountedLoop(IRBuilder<> &B, Instruction &Before,
                              Value *Count) {
  BasicBlock *Start = Before.getParent();
  BasicBlock *End = SplitBlock(Start, &Before);
  LLVMContext &C = Before.getContext();
  BasicBlock *Head = BasicBlock::Create(C, "rows", Start->getParent(), End);
  BasicBlock *Body = BasicBlock::Create(C, "row", Start->getParent(), End);
  Start->getTerminator()->setSuccessor(0, Head);

  B.SetInsertPoint(Head);
  PHINode *Row = B.CreatePHI(B.getInt32Ty(), 2);
  B.CreateCondBr(B.CreateICmpULT(Row, Count), Body, End);
  B.SetInsertPoint(Body);
  Row->addIncoming(B.getInt32(0), Start);
  Row->addIncoming(B.CreateAdd(Row, B.getInt32(1)), Body);
  B.SetInsertPoint(B.CreateBr(Head));
  return Row;
}
