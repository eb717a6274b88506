//===- ImageLoads.cpp - The two ways to load from an image ----------------===//

#include "IR/Rewrite/ImageLoads.h"
#include "IR/ImageAttributes.h"
#include "IR/KGPUIntrinsics.h"
#include "Support/Recovery.h"
#include "llvm/IR/IRBuilder.h"

using namespace llvm;

namespace {
/// A property that both attribute words have.
struct CommonField {
  BitField ISAM, LDIB;
};
} // namespace

using T = KGPU::TextureAttributes;
using M = KGPU::MemoryImageAttributes;
static constexpr CommonField Common[] = {
    {T::Bindless, M::Bindless},     {T::Buffer, M::Buffer},
    {T::Dimensions, M::Dimensions}, {T::IsSigned, M::IsSigned},
    {T::IsArray, M::IsArray},       {T::ChecksResidency, M::ChecksResidency},
    {T::FromImage, M::FromImage}};

static uint64_t convert(uint64_t Word, BitField CommonField::*From,
                        BitField CommonField::*To) {
  uint64_t Result = 0;
  for (const CommonField &Field : Common)
    (Field.*To).set(Result, (Field.*From).get(Word));
  return Result;
}

CallInst *KGPU::convertISAMToLDIB(CallInst &ISAM) {
  KCLC_ASSERT(getIntrinsicID(ISAM) == Intrinsic::kgpu_isample);
  uint64_t Word = convert(getResourceAttributes(ISAM), &CommonField::ISAM,
                          &CommonField::LDIB);
  // Tells that the load stands for a sample.
  M::Flags.set(Word, KGPU::ImageReadOnly);

  IRBuilder<> B(&ISAM);
  Value *Coordinate = ISAM.getArgOperand(3);
  if (Coordinate->getType()->isVectorTy())
    Coordinate = B.CreateExtractElement(Coordinate, uint64_t(0));
  Value *Offset = ISAM.getArgOperand(5);
  return B.CreateCall(
      KGPU::getDeclaration(ISAM.getModule(), Intrinsic::kgpu_load_uav,
                           {ISAM.getType(), Offset->getType()}),
      {B.getInt32(Word), ISAM.getArgOperand(1), Coordinate, Offset});
}

CallInst *KGPU::convertLDIBToISAM(CallInst &LDIB) {
  KCLC_ASSERT(getIntrinsicID(LDIB) == Intrinsic::kgpu_load_uav);
  uint64_t Word = convert(getResourceAttributes(LDIB), &CommonField::LDIB,
                          &CommonField::ISAM);

  IRBuilder<> B(&LDIB);
  Module *Parent = LDIB.getModule();
  Type *I32 = B.getInt32Ty();
  Value *Coordinates = B.CreateCall(getCreateMapDeclaration(Parent, 2, I32),
                                    {LDIB.getArgOperand(2), B.getInt32(0)});
  Value *Offset = LDIB.getArgOperand(3);
  return B.CreateCall(
      KGPU::getDeclaration(
          Parent, Intrinsic::kgpu_isample,
          {LDIB.getType(), Coordinates->getType(), Offset->getType(), I32}),
      {B.getInt32(Word), LDIB.getArgOperand(1), B.getInt32(0), Coordinates,
       B.getInt32(0), Offset, UndefValue::get(I32)});
}
