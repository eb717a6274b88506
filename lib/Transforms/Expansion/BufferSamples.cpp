//===- BufferSamples.cpp - Textures that stand for buffers ----------------===//
//
// A texture cannot be as long as a buffer. Drivers describe the elements of a
// buffer as a texture of many short rows, and shaders sample it by the number
// of the first element.
//
//===----------------------------------------------------------------------===//

#include "IR/Intrinsics/IntrinsicOperands.h"
#include "Transforms/Expansion/ExpandedCall.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;
using namespace llvm::KGPU;

static constexpr unsigned RowSize = 512;

static Value *readInRow(ExpandedCall &E, Value *First, Type *T) {
  IRBuilder<> &B = E.B;
  SmallVector<Value *, 8> Arguments(E.Call.args());
  Value *&At = Arguments[isample::Coordinates];
  At =
      B.CreateInsertElement(UndefValue::get(At->getType()),
                            B.CreateLShr(First, Log2_32(RowSize)), uint64_t(0));
  At = B.CreateInsertElement(At, B.CreateAnd(First, RowSize - 1), 1);
  return E.call(Intrinsic::kgpu_isample, Arguments,
                {T, E.arg(isample::IDs)->getType(), At->getType(),
                 E.arg(isample::Operand)->getType()});
}

/// Reads elements of which the last ones lie in the next row: each by itself,
/// unless the place where the row ends is known.
static Value *readAcrossRows(ExpandedCall &E, Value *First) {
  IRBuilder<> &B = E.B;
  auto *T = cast<FixedVectorType>(E.Call.getType());
  const unsigned Count = T->getNumElements();
  const auto *Number = dyn_cast<ConstantInt>(First);
  const unsigned InRow =
      Number ? RowSize - Number->getZExtValue() % RowSize : 1;
  Value *All = UndefValue::get(T);
  for (unsigned N = 0, Size = InRow; N != Count;
       N += Size, Size = Number ? Count - N : 1) {
    Value *Part =
        readInRow(E, B.CreateAdd(First, ConstantInt::get(First->getType(), N)),
                  FixedVectorType::get(T->getElementType(), Size));
    for (unsigned I = 0; I != Size; ++I)
      All = B.CreateInsertElement(All, B.CreateExtractElement(Part, I), N + I);
  }
  return All;
}

static Value *lowerBufferSample(ExpandedCall &E) {
  IRBuilder<> &B = E.B;
  auto *T = cast<FixedVectorType>(E.Call.getType());
  Value *First =
      B.CreateExtractElement(E.arg(isample::Coordinates), uint64_t(0));
  Value *IsWhole = B.CreateICmpULE(
      B.CreateAnd(First, RowSize - 1),
      ConstantInt::get(First->getType(), RowSize - T->getNumElements()));
  if (const auto *Known = dyn_cast<Constant>(IsWhole))
    return Known->isNullValue() ? readAcrossRows(E, First)
                                : readInRow(E, First, T);
  Instruction *Whole, *Split;
  SplitBlockAndInsertIfThenElse(IsWhole, &E.Call, &Whole, &Split);
  B.SetInsertPoint(Whole);
  Value *InRow = readInRow(E, First, T);
  B.SetInsertPoint(Split);
  Value *AcrossRows = readAcrossRows(E, First);
  B.SetInsertPoint(&E.Call);
  PHINode *All = B.CreatePHI(T, 2);
  All->addIncoming(InRow, Whole->getParent());
  All->addIncoming(AcrossRows, Split->getParent());
  return All;
}

ArrayRef<LoweringRow> KGPU::getBufferSampleLowerings() {
  static constexpr LoweringRow Rows[] = {
      {Intrinsic::kgpu_isam_ext, lowerBufferSample},
  };
  return Rows;
}
