//===- RowCopyLoops.cpp - Expand copies of constant data to loops ---------===//
//
// Kernels can overwrite the constant data that an argument points to with rows
// of a buffer or texels of an image. One instruction does that if the data is
// in constant registers. If the data is in memory, this replaces the call of
// its intrinsic with a loop.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Prepare/Constants/RowCopyLoops.h"
#include "IR/Intrinsics/ConstantCopies.h"
#include "IR/Intrinsics/ImageAttributes.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/ConstantFileLocation.h"
#include "IR/Metadata/ResourceMetadata.h"
#include "IR/Rewrite/CountedLoop.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;
using namespace llvm::KGPU;

static void copyRows(CallInst &Copy) {
  IRBuilder<> B(&Copy);
  auto *RowType = FixedVectorType::get(B.getInt32Ty(),
                                       RowCopy::BytesPerRow / sizeof(uint32_t));
  Value *Iteration =
      startCountedLoop(B, Copy, Copy.getArgOperand(ldck::NumRows));
  const auto GetRow = [&](unsigned Buffer, unsigned First) {
    Value *Start = Copy.getArgOperand(Buffer);
    Value *Rows = B.CreateBitCast(
        Start,
        RowType->getPointerTo(Start->getType()->getPointerAddressSpace()));
    return B.CreateGEP(RowType, Rows,
                       B.CreateAdd(Copy.getArgOperand(First), Iteration));
  };
  Value *From = GetRow(ldck::From, ldck::FromRow);
  Value *To = GetRow(ldck::To, ldck::ToRow);
  // Instruction selection merges scalar loads, and supports vector stores.
  Value *Row = UndefValue::get(RowType);
  for (unsigned N = 0; N != RowType->getNumElements(); ++N)
    Row = B.CreateInsertElement(
        Row,
        B.CreateLoad(RowType->getElementType(),
                     B.CreateConstGEP2_32(RowType, From, 0, N)),
        N);
  B.CreateStore(Row, To);
}

//===----------------------------------------------------------------------===//
// Copies from images
//===----------------------------------------------------------------------===//

/// The slot of the sampler that kernels with such copies declare for them.
static unsigned getSamplerSlot(const Function &Kernel) {
  SmallVector<OpenCLSamplerLiteral, 4> Samplers;
  getOpenCLResourceMetadata(Kernel, Samplers);
  const auto *Found = find_if(Samplers, [](const OpenCLSamplerLiteral &S) {
    return S.SamplerDescriptor == TexelCopy::Sampler;
  });
  return Found == Samplers.end() ? 0 : Found->SamplerId;
}

/// Reads the texel that is \p Offset texels to the right of the first one.
static Value *readTexel(IRBuilder<> &B, const CallInst &Copy, Type *Texel,
                        Value *Offset, bool IsBindless) {
  Value *First = Copy.getArgOperand(ldibk::Coordinates);
  SmallVector<Value *, 3> Coordinates;
  for (unsigned N = 0;
       N != cast<FixedVectorType>(First->getType())->getNumElements(); ++N)
    Coordinates.push_back(B.CreateExtractElement(First, B.getInt32(N)));
  Coordinates[0] = B.CreateAdd(Coordinates[0], Offset);
  Module *M = B.GetInsertBlock()->getModule();
  Value *Coordinate = B.CreateCall(
      getCreateMapDeclaration(M, Coordinates.size(), B.getInt32Ty()),
      Coordinates);

  auto Image = ImageDescriptor::get(Copy.getArgOperand(ldibk::Descriptor));
  Image.Flags |= ImageReadOnly;
  uint64_t Attributes = TextureAttributes::encode(Image, IsBindless);
  TextureAttributes::FromImage.set(Attributes, 1);
  const uint32_t Slot = getLoweredSlot(*Copy.getArgOperand(ldibk::Image));
  Constant *Resources = ConstantDataVector::get(
      B.getContext(),
      makeArrayRef<uint32_t>({Slot, getSamplerSlot(*Copy.getFunction())}));
  return B.CreateCall(
      KGPU::getDeclaration(
          M, Intrinsic::kgpu_isample,
          {Texel, Resources->getType(), Coordinate->getType(), B.getInt32Ty()}),
      {B.getInt32(Attributes), B.getInt32(0), B.getInt32(0), Resources,
       B.getInt32(PlainFetch), Coordinate, B.getInt32(0)});
}

/// Every lane copies all texels, so that none has to wait for another one.
static void copyTexels(CallInst &Copy, bool IsBindless) {
  Value *To = Copy.getArgOperand(ldibk::To);
  auto *Row =
      cast<FixedVectorType>(To->getType()->getNonOpaquePointerElementType());
  // Eight halves are two texels.
  const unsigned PerRow = Row->getNumElements() / TexelCopy::ChannelsPerTexel;
  auto *Texel =
      FixedVectorType::get(Row->getElementType(), TexelCopy::ChannelsPerTexel);
  IRBuilder<> B(&Copy);
  Value *Iteration = startCountedLoop(
      B, Copy,
      B.CreateMul(Copy.getArgOperand(ldibk::NumRows), B.getInt32(PerRow)));
  Value *Data = readTexel(B, Copy, Texel, Iteration, IsBindless);
  Value *Texels = B.CreateBitCast(
      To, Texel->getPointerTo(To->getType()->getPointerAddressSpace()));
  Value *Index = B.CreateAdd(
      B.CreateMul(Copy.getArgOperand(ldibk::ToRow), B.getInt32(PerRow)),
      Iteration);
  B.CreateStore(Data, B.CreateGEP(Texel, Texels, Index));
}

bool KGPU::copyRowsInMemory(Function &F, bool IsBindless) {
  SmallVector<CallInst *, 4> Copies;
  for (Instruction &I : instructions(F))
    if (CopiedRows::of(I) && !ConstantFileLocation::of(I))
      Copies.push_back(cast<CallInst>(&I));
  for (CallInst *Copy : Copies) {
    if (getIntrinsicID(*Copy) == Intrinsic::kgpu_ldck)
      copyRows(*Copy);
    else
      copyTexels(*Copy, IsBindless);
    Copy->eraseFromParent();
  }
  return !Copies.empty();
}
