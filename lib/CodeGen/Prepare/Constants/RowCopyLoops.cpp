//===- RowCopyLoops.cpp - Constants that sub-groups copy in memory --------===//

#include "CodeGen/Prepare/Constants/RowCopyLoops.h"
#include "IR/IntrinsicOperands.h"
#include "IR/KGPUIntrinsics.h"
#include "IR/Metadata/ConstantFileLocation.h"
#include "IR/Rewrite/CountedLoop.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;
using namespace llvm::KGPU;

static void copyInMemory(CallInst &Copy) {
  Type *Element = Copy.getArgOperand(RowCopy::To)
                      ->getType()
                      ->getNonOpaquePointerElementType()
                      ->getScalarType();
  const unsigned PerRow =
      8 * RowCopy::BytesPerRow / Element->getPrimitiveSizeInBits();
  IRBuilder<> B(&Copy);
  Value *Row = startCountedLoop(B, Copy, Copy.getArgOperand(RowCopy::NumRows));
  const auto Place = [&](RowCopy::Operand Buffer, RowCopy::Operand First) {
    Value *Start = Copy.getArgOperand(Buffer);
    Value *Scalars = B.CreateBitCast(
        Start,
        Element->getPointerTo(Start->getType()->getPointerAddressSpace()));
    return B.CreateGEP(Element, Scalars,
                       B.CreateMul(B.CreateAdd(Copy.getArgOperand(First), Row),
                                   B.getInt32(PerRow)));
  };
  Value *From = Place(RowCopy::From, RowCopy::FromRow);
  Value *To = Place(RowCopy::To, RowCopy::ToRow);
  SmallVector<Value *, 8> Scalars;
  for (unsigned N = 0; N != PerRow; ++N)
    Scalars.push_back(
        B.CreateLoad(Element, B.CreateConstGEP1_32(Element, From, N)));
  for (unsigned N = 0; N != PerRow; ++N)
    B.CreateStore(Scalars[N], B.CreateConstGEP1_32(Element, To, N));
  Copy.eraseFromParent();
}

bool KGPU::copyRowsInMemory(Function &F) {
  SmallVector<CallInst *, 4> Copies;
  for (Instruction &I : instructions(F))
    if (getIntrinsicID(I) == Intrinsic::kgpu_ldck &&
        !ConstantFileLocation::of(I))
      Copies.push_back(cast<CallInst>(&I));
  for (CallInst *Copy : Copies)
    copyInMemory(*Copy);
  return !Copies.empty();
}
