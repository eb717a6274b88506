#include "IR/Rewrite/ImageLoads.h"
#include "IR/KGPUIntrinsics.h"
#include "Support/Recovery.h"
#include "llvm/IR/IRBuilder.h"

using namespace llvm;

namespace {
/// Neighbouring properties in the attribute words of both intrinsics.
struct BitRange {
  unsigned ISAM, LDIB, Count;
};
} // namespace

static constexpr BitRange Common[] = {
    {0, 0, 1}, {2, 1, 6}, {10, 8, 1}, {12, 11, 1}, {22, 25, 1}};
/// Says that a buffer load stands for a texture load.
static constexpr uint32_t LDIBFromISAM = 1u << 18;

uint32_t KGPU::getResourceAttributes(const CallInst &Call) {
  auto *Word = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  KCLC_ASSERT(Word && "Attributes argument should be const value");
  return Word->getZExtValue();
}

static uint32_t convert(uint32_t Word, unsigned BitRange::*From,
                        unsigned BitRange::*To) {
  uint32_t Result = 0;
  for (const BitRange &Bits : Common)
    Result |= (Word >> Bits.*From & maskTrailingOnes<uint32_t>(Bits.Count))
              << Bits.*To;
  return Result;
}

CallInst *KGPU::convertISAMToLDIB(CallInst &ISAM) {
  KCLC_ASSERT(getIntrinsicID(ISAM) == Intrinsic::kgpu_isample);
  uint32_t Word = LDIBFromISAM | convert(getResourceAttributes(ISAM),
                                         &BitRange::ISAM, &BitRange::LDIB);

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
  uint32_t Word =
      convert(getResourceAttributes(LDIB), &BitRange::LDIB, &BitRange::ISAM);

  IRBuilder<> B(&LDIB);
  Module *M = LDIB.getModule();
  Type *I32 = B.getInt32Ty();
  Value *Coordinates = B.CreateCall(getCreateMapDeclaration(M, 2, I32),
                                    {LDIB.getArgOperand(2), B.getInt32(0)});
  Value *Offset = LDIB.getArgOperand(3);
  return B.CreateCall(
      KGPU::getDeclaration(
          M, Intrinsic::kgpu_isample,
          {LDIB.getType(), Coordinates->getType(), Offset->getType(), I32}),
      {B.getInt32(Word), LDIB.getArgOperand(1), B.getInt32(0), Coordinates,
       B.getInt32(0), Offset, UndefValue::get(I32)});
}
