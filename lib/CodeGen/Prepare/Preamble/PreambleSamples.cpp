//===- PreambleSamples.cpp - Texture samples in preambles -----------------===//

#include "CodeGen/Prepare/Preamble/PreambleSamples.h"
#include "Chip/ProgramKind.h"
#include "IR/Intrinsics/ImageAttributes.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Rewrite/RetypedCalls.h"
#include "llvm/IR/IRBuilder.h"

using namespace llvm;
using namespace llvm::KGPU;

bool KGPU::isSample(unsigned Id) {
  return Id == Intrinsic::kgpu_fsample || Id == Intrinsic::kgpu_isample;
}

/// Whether the level of detail depends on the neighbouring pixels.
static bool hasImplicitDerivatives(const Instruction &Sample) {
  const auto Mode =
      cast<ConstantInt>(Sample.getOperand(fsample::Mode))->getZExtValue();
  return getIntrinsicID(Sample) == Intrinsic::kgpu_fsample &&
         (Mode == PlainSample || Mode == SampleBias) &&
         ProgramKind(*Sample.getModule()).isPixel();
}

bool KGPU::canSampleInPreamble(const Instruction &Sample) {
  const uint32_t Attributes = getResourceAttributes(cast<CallInst>(Sample));
  if (TextureAttributes::IsShadow.get(Attributes) ||
      TextureAttributes::IsClamped.get(Attributes) ||
      TextureAttributes::ChecksResidency.get(Attributes) ||
      TextureAttributes::LowLevelFeedback.get(Attributes))
    return false;
  if (!hasImplicitDerivatives(Sample))
    return true;
  // Gradients only fit after the two coordinates of plain samples.
  const uint64_t Plain =
      TextureAttributes::Bindless.mask() | TextureAttributes::Dimensions.mask();
  const auto *Coordinates = dyn_cast<FixedVectorType>(
      Sample.getOperand(fsample::Coordinates)->getType());
  return !(Attributes & ~Plain) &&
         TextureAttributes::Dimensions.get(Attributes) == TwoDimensions &&
         Coordinates && Coordinates->getNumElements() == 2 &&
         cast<ConstantInt>(Sample.getOperand(fsample::Mode))
             ->equalsInt(PlainSample);
}

/// The operand for a sample of level 0: the offsets of \p Sample, if it has
/// any, padded to three and followed by the level.
static Value *getLevelOperand(const Instruction &Sample, IRBuilder<> &B) {
  constexpr int NumOffsets = 3;
  Value *Offsets = Sample.getOperand(fsample::Operand);
  if (!TextureAttributes::HasOffset.get(
          getResourceAttributes(cast<CallInst>(Sample))))
    return Constant::getNullValue(Offsets->getType()->getScalarType());
  const auto *Vector = dyn_cast<FixedVectorType>(Offsets->getType());
  if (!Vector)
    return B.CreateInsertElement(Constant::getNullValue(FixedVectorType::get(
                                     Offsets->getType(), NumOffsets + 1)),
                                 Offsets, uint64_t(0));
  const int Count = Vector->getNumElements();
  int Mask[NumOffsets + 1];
  for (int N = 0; N <= NumOffsets; ++N)
    Mask[N] = N < std::min(Count, NumOffsets) ? N : Count;
  return B.CreateShuffleVector(
      Offsets, Constant::getNullValue(Offsets->getType()), makeArrayRef(Mask));
}

/// With uniform coordinates, compute shaders sample the first level. A single
/// lane would compare its coordinates with those of idle neighbours.
static Instruction &sampleFirstLevel(CallInst &Sample) {
  const auto *Mode = cast<ConstantInt>(Sample.getArgOperand(fsample::Mode));
  if ((!Mode->equalsInt(PlainSample) && !Mode->equalsInt(SampleBias)) ||
      !ProgramKind(*Sample.getModule()).isCompute())
    return Sample;
  IRBuilder<> B(&Sample);
  SmallVector<Value *, 7> Arguments(Sample.args());
  Arguments[fsample::Mode] = B.getInt32(SampleLevel);
  Arguments[fsample::Operand] = getLevelOperand(Sample, B);
  CallInst *New = callWithTypes(Sample, Sample.getType(), Arguments);
  Sample.eraseFromParent();
  return *New;
}

Instruction &KGPU::removeImplicitDerivatives(Instruction &Sample) {
  if (getIntrinsicID(Sample) != Intrinsic::kgpu_fsample)
    return Sample;
  if (!hasImplicitDerivatives(Sample))
    return sampleFirstLevel(cast<CallInst>(Sample));
  IRBuilder<> B(&Sample);
  // Four components for the coordinates, and two for each gradient.
  Value *Coordinates = Sample.getOperand(fsample::Coordinates);
  static constexpr int Mask[] = {0, 1, 2, 2, 2, 2, 2, 2};
  Value *Wide = B.CreateShuffleVector(
      Coordinates, Constant::getNullValue(Coordinates->getType()),
      makeArrayRef(Mask));
  SmallVector<Value *, 7> Arguments(cast<CallInst>(Sample).args());
  Arguments[fsample::Coordinates] = Wide;
  Arguments[fsample::Mode] = B.getInt32(SampleGradients);
  CallInst *New = B.CreateCall(
      KGPU::getDeclaration(Sample.getModule(), Intrinsic::kgpu_fsample,
                           {Sample.getType(), Wide->getType(),
                            Arguments[fsample::Operand]->getType()}),
      Arguments);
  Sample.eraseFromParent();
  return *New;
}
