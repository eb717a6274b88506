//===- PreambleSamples.cpp - Texels that all waves share ------------------===//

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

/// Whether the level of detail comes from the neighbours of a pixel.
static bool asksNeighbours(const Instruction &Sample) {
  const auto Mode =
      cast<ConstantInt>(Sample.getOperand(fsample::Mode))->getZExtValue();
  return getIntrinsicID(Sample) == Intrinsic::kgpu_fsample &&
         (Mode == PlainSample || Mode == SampleBias) &&
         ProgramKind(*Sample.getModule()).isPixel();
}

bool KGPU::canSampleAlone(const Instruction &Sample) {
  const uint32_t Attributes = getResourceAttributes(cast<CallInst>(Sample));
  if (TextureAttributes::IsShadow.get(Attributes) ||
      TextureAttributes::IsClamped.get(Attributes) ||
      TextureAttributes::ChecksResidency.get(Attributes) ||
      TextureAttributes::LowLevelFeedback.get(Attributes))
    return false;
  if (!asksNeighbours(Sample))
    return true;
  // Only these have room for gradients behind two coordinates.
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

/// What a sample of the first level reads besides its coordinates: the offsets
/// of \p Sample, if it has any, and the level behind three of them.
static Value *getFirstLevel(const Instruction &Sample, IRBuilder<> &B) {
  constexpr int NumOffsets = 3;
  Value *Given = Sample.getOperand(fsample::Operand);
  if (!TextureAttributes::HasOffset.get(
          getResourceAttributes(cast<CallInst>(Sample))))
    return Constant::getNullValue(Given->getType()->getScalarType());
  const auto *Vector = dyn_cast<FixedVectorType>(Given->getType());
  if (!Vector)
    return B.CreateInsertElement(Constant::getNullValue(FixedVectorType::get(
                                     Given->getType(), NumOffsets + 1)),
                                 Given, uint64_t(0));
  const int Count = Vector->getNumElements();
  int Places[NumOffsets + 1];
  for (int N = 0; N <= NumOffsets; ++N)
    Places[N] = N < std::min(Count, NumOffsets) ? N : Count;
  return B.CreateShuffleVector(Given, Constant::getNullValue(Given->getType()),
                               makeArrayRef(Places));
}

/// Where all work-items sample one place, that is the first level. One of them
/// alone would compare its place with those of idle neighbours.
static Instruction &readFirstLevel(CallInst &Sample) {
  const auto *Mode = cast<ConstantInt>(Sample.getArgOperand(fsample::Mode));
  if ((!Mode->equalsInt(PlainSample) && !Mode->equalsInt(SampleBias)) ||
      !ProgramKind(*Sample.getModule()).isCompute())
    return Sample;
  IRBuilder<> B(&Sample);
  SmallVector<Value *, 7> Arguments(Sample.args());
  Arguments[fsample::Mode] = B.getInt32(SampleLevel);
  Arguments[fsample::Operand] = getFirstLevel(Sample, B);
  CallInst *First = callWithTypes(Sample, Sample.getType(), Arguments);
  Sample.eraseFromParent();
  return *First;
}

Instruction &KGPU::sampleAlone(Instruction &Sample) {
  if (getIntrinsicID(Sample) != Intrinsic::kgpu_fsample)
    return Sample;
  if (!asksNeighbours(Sample))
    return readFirstLevel(cast<CallInst>(Sample));
  IRBuilder<> B(&Sample);
  // Four places for the coordinates, and two for each gradient.
  Value *At = Sample.getOperand(fsample::Coordinates);
  static constexpr int Places[] = {0, 1, 2, 2, 2, 2, 2, 2};
  Value *Wide = B.CreateShuffleVector(At, Constant::getNullValue(At->getType()),
                                      makeArrayRef(Places));
  SmallVector<Value *, 7> Arguments(cast<CallInst>(Sample).args());
  Arguments[fsample::Coordinates] = Wide;
  Arguments[fsample::Mode] = B.getInt32(SampleGradients);
  CallInst *Alone = B.CreateCall(
      KGPU::getDeclaration(Sample.getModule(), Intrinsic::kgpu_fsample,
                           {Sample.getType(), Wide->getType(),
                            Arguments[fsample::Operand]->getType()}),
      Arguments);
  Sample.eraseFromParent();
  return *Alone;
}
