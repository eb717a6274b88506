//===- BufferSamples.cpp - Sample buffers as 2D textures ------------------===//
//
// Lowers samples of buffers. A texture can't be as wide as a buffer, so drivers
// describe the elements of a buffer as a 2D texture with 512 elements in each
// row. Shaders sample the buffer by element index, which becomes two
// coordinates, the row first:
//
//   sample(i)   ->   sample(i / 512, i % 512)
//
// A vector result consists of consecutive elements. If all are in one row, a
// single sample returns them. Otherwise, each element is sampled separately, or
// each row if the index is constant. If it isn't constant, a branch selects
// between these at run time.
//
//===----------------------------------------------------------------------===//

#include "IR/Intrinsics/IntrinsicOperands.h"
#include "Transforms/Expansion/ExpandedCall.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;
using namespace llvm::KGPU;

static constexpr unsigned RowSize = 512;

static Value *sampleRow(ExpandedCall &E, Value *First, Type *T) {
  IRBuilder<> &B = E.B;
  SmallVector<Value *, 8> Arguments(E.Call.args());
  Value *&Coordinates = Arguments[isample::Coordinates];
  Coordinates =
      B.CreateInsertElement(UndefValue::get(Coordinates->getType()),
                            B.CreateLShr(First, Log2_32(RowSize)), uint64_t(0));
  Coordinates =
      B.CreateInsertElement(Coordinates, B.CreateAnd(First, RowSize - 1), 1);
  return E.call(Intrinsic::kgpu_isample, Arguments,
                {T, E.arg(isample::IDs)->getType(), Coordinates->getType(),
                 E.arg(isample::Operand)->getType()});
}

/// Reads consecutive elements that continue in the next row: in two parts if
/// \p First is constant, and one by one otherwise.
static Value *sampleAcrossRows(ExpandedCall &E, Value *First) {
  IRBuilder<> &B = E.B;
  auto *T = cast<FixedVectorType>(E.Call.getType());
  const unsigned Count = T->getNumElements();
  const auto *KnownFirst = dyn_cast<ConstantInt>(First);
  const unsigned InRow =
      KnownFirst ? RowSize - KnownFirst->getZExtValue() % RowSize : 1;
  Value *All = UndefValue::get(T);
  for (unsigned N = 0, Size = InRow; N != Count;
       N += Size, Size = KnownFirst ? Count - N : 1) {
    Value *Part =
        sampleRow(E, B.CreateAdd(First, ConstantInt::get(First->getType(), N)),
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
  Value *IsInOneRow = B.CreateICmpULE(
      B.CreateAnd(First, RowSize - 1),
      ConstantInt::get(First->getType(), RowSize - T->getNumElements()));
  if (const auto *Known = dyn_cast<Constant>(IsInOneRow))
    return Known->isNullValue() ? sampleAcrossRows(E, First)
                                : sampleRow(E, First, T);
  Instruction *Whole, *Split;
  SplitBlockAndInsertIfThenElse(IsInOneRow, &E.Call, &Whole, &Split);
  B.SetInsertPoint(Whole);
  Value *InRow = sampleRow(E, First, T);
  B.SetInsertPoint(Split);
  Value *AcrossRows = sampleAcrossRows(E, First);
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
