//===- KGPUAnnotator.cpp - Annotate printed IR ----------------------------===//

#include "IR/Intrinsics/KGPUAnnotator.h"
#include "IR/Intrinsics/ImageAttributes.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/FormattedStream.h"

using namespace llvm;

namespace {

/// The comment at the end of a line. Prints its semicolon before the first
/// item.
class Comment {
public:
  explicit Comment(formatted_raw_ostream &OS) : OS(OS) {}

  raw_ostream &add(const char *Text) {
    if (!IsOpen)
      OS.PadToColumn(50) << ';';
    IsOpen = true;
    return OS << ' ' << Text;
  }

private:
  formatted_raw_ostream &OS;
  bool IsOpen = false;
};

/// Prints \p Text if the bits of \p Mask are equal to \p Value. If that is
/// AnyNonZero, prints \p Text and the bits unless they are 0.
struct Item {
  uint32_t Mask, Value;
  const char *Text;
};

constexpr uint32_t AnyNonZero = ~0u;

} // namespace

using namespace KGPU;

static constexpr Item flag(BitField Field, const char *Text) {
  return {uint32_t(Field.mask()), uint32_t(Field.mask()), Text};
}
static constexpr Item buffer(BitField Field, KGPU::BufferKind Kind,
                             const char *Text) {
  return {uint32_t(Field.mask()), uint32_t(Kind << Field.First), Text};
}
/// Images have dimensions, and no buffer kind.
static constexpr Item image(BitField Field, BitField BufferField,
                            unsigned Dimensions, const char *Text) {
  return {uint32_t(Field.mask() | BufferField.mask()),
          Dimensions << Field.First, Text};
}

using T = KGPU::TextureAttributes;
static constexpr Item TextureItems[] = {
    flag(T::Bindless, "Bindless"),
    {uint32_t(T::Bindless.mask()), 0, "NonBindless"},
    flag(T::Feedback, "Feedback"),
    flag(T::LowLevelFeedback, "LowLevelFB"),
    {uint32_t(T::FeedbackMask.mask()), AnyNonZero, "FeedbackMask="},
    buffer(T::Buffer, StructuredBuffer, "SBuf"),
    buffer(T::Buffer, RawBuffer, "RawBuf"),
    buffer(T::Buffer, Buffer, "Buf"),
    image(T::Dimensions, T::Buffer, 1, "Tex1D"),
    image(T::Dimensions, T::Buffer, 2, "Tex2D"),
    image(T::Dimensions, T::Buffer, 3, "Tex3D"),
    image(T::Dimensions, T::Buffer, 4, "TexCube"),
    flag(T::IsShadow, "Shadow"),
    flag(T::IsArray, "Array"),
    flag(T::IsProjected, "Proj"),
    flag(T::IsLinear, "Linear"),
    flag(T::ChecksResidency, "ResCheck"),
    flag(T::HasOffset, "Offset"),
    flag(T::IsClamped, "Clamp"),
    flag(T::IsForNV12, "NV12WA"),
    flag(T::IsFoveated, "FovSampled"),
    flag(T::HasFoveatedConstants, "CBFovSampled"),
    flag(T::FetchesFrame, "FbFetch"),
};

using M = KGPU::MemoryImageAttributes;
static constexpr Item BufferItems[] = {
    flag(M::Bindless, "Bindless"),
    {uint32_t(M::Bindless.mask()), 0, "NonBindless"},
    flag(M::IsSigned, "Signed"),
    flag(M::FromImage, "FromImage"),
    buffer(M::Buffer, StructuredBuffer, "SBuf"),
    buffer(M::Buffer, RawBuffer, "RawBuf"),
    buffer(M::Buffer, Buffer, "Buf"),
    image(M::Dimensions, M::Buffer, 1, "Tex1D"),
    image(M::Dimensions, M::Buffer, 2, "Tex2D"),
    image(M::Dimensions, M::Buffer, 3, "Tex3D"),
    image(M::Dimensions, M::Buffer, 4, "TexCube"),
    flag(M::IsScalar, "Scalar"),
    flag(M::IsArray, "Array"),
    flag(M::IsGraphicsImage, "ImageRW"),
    flag(M::IsPacked, "ImagePackedWrite"),
    flag(M::ChecksResidency, "Rck"),
};

static constexpr Item ConstantItems[] = {{1, 1, "Bindless"},
                                         {1, 0, "NonBindless"}};
static constexpr uint32_t All = ~0u;
static constexpr Item FloatModes[] = {{All, SampleBias, "Bias"},
                                      {All, SampleLevel, "Level"},
                                      {All, SampleGradients, "QuadGrad"},
                                      {All, SamplePixelGradients, "PixelGrad"}};
static constexpr Item IntegerModes[] = {{All, FetchLevel, "Level"},
                                        {All, FetchMultisample, "Multisample"}};

static void decode(const CallInst &Call, unsigned Operand, ArrayRef<Item> Items,
                   Comment &Line) {
  auto *Word = dyn_cast<ConstantInt>(Call.getArgOperand(Operand));
  if (!Word)
    return;
  for (const Item &I : Items) {
    uint32_t Bits = Word->getZExtValue() & I.Mask;
    if (Bits == I.Value)
      Line.add(I.Text);
    else if (I.Value == AnyNonZero && Bits)
      Line.add(I.Text) << (Bits >> countTrailingZeros(I.Mask));
  }
}

static void decodeCall(const CallInst &Call, Comment &Line) {
  switch (KGPU::getIntrinsicID(Call)) {
  case Intrinsic::kgpu_fsample:
  case Intrinsic::kgpu_fsample16_packed:
    decode(Call, fsample::Mode, FloatModes, Line);
    decode(Call, fsample::Attributes, TextureItems, Line);
    break;
  case Intrinsic::kgpu_isample:
    decode(Call, isample::Mode, IntegerModes, Line);
    decode(Call, fsample::Attributes, TextureItems, Line);
    break;
  case Intrinsic::kgpu_ldc:
    decode(Call, ldc::Attributes, ConstantItems, Line);
    break;
  case Intrinsic::kgpu_load_uav:
  case Intrinsic::kgpu_store_uav:
    decode(Call, load_uav::Attributes, BufferItems, Line);
    break;
  }
}

// LLVM prints a constant in decimal only if six digits represent it exactly,
// and half constants always in hexadecimal.
static bool isWrittenInHex(const ConstantFP &C, double Value) {
  if (C.getType()->isHalfTy() || !C.getValueAPF().isFinite())
    return true;
  std::string Text;
  raw_string_ostream(Text) << format("%e", Value);
  return APFloat(APFloat::IEEEdouble(), Text).convertToDouble() != Value;
}

void KGPUAnnotator::printInfoComment(const Value &V,
                                     formatted_raw_ostream &OS) {
  auto *I = dyn_cast<Instruction>(&V);
  if (!I)
    return;
  Comment Line(OS);
  if (auto *Call = dyn_cast<CallInst>(I))
    decodeCall(*Call, Line);
  for (const Use &Operand : I->operands()) {
    auto *C = dyn_cast<ConstantFP>(Operand);
    if (!C || !(C->getType()->isHalfTy() || C->getType()->isFloatTy() ||
                C->getType()->isDoubleTy()))
      continue;
    double Value = C->getValueAPF().convertToDouble();
    if (isWrittenInHex(*C, Value))
      Line.add("Op") << Operand.getOperandNo() << "=~" << format("%e", Value);
  }
}

AssemblyAnnotationWriter &llvm::getIRAnnotator() {
  static KGPUAnnotator Annotator;
  return Annotator;
}
