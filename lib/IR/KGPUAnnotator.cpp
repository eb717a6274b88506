#include "IR/KGPUAnnotator.h"
#include "IR/KGPUIntrinsics.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/FormattedStream.h"

using namespace llvm;

namespace {

/// The comment of one line; nothing is written until it has an item.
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

/// \p Text is an item when the bits of \p Mask have \p Value; with Number as
/// \p Value, when they are not 0, which then stand behind it.
struct Item {
  uint32_t Mask, Value;
  const char *Text;
};

constexpr uint32_t Number = ~0u;

} // namespace

// Images have a dimension where buffers have none: the masks of dimensions
// cover the buffer kind, too.
static constexpr Item TextureItems[] = {
    {1 << 0, 1, "Bindless"},
    {1 << 0, 0, "NonBindless"},
    {1 << 23, 1 << 23, "Feedback"},
    {1 << 24, 1 << 24, "LowLevelFB"},
    {7 << 25, Number, "FeedbackMask="},
    {3 << 2, 2 << 2, "SBuf"},
    {3 << 2, 1 << 2, "RawBuf"},
    {3 << 2, 3 << 2, "Buf"},
    {31 << 2, 1 << 4, "Tex1D"},
    {31 << 2, 2 << 4, "Tex2D"},
    {31 << 2, 3 << 4, "Tex3D"},
    {31 << 2, 4 << 4, "TexCube"},
    {1 << 11, 1 << 11, "Shadow"},
    {1 << 10, 1 << 10, "Array"},
    {1 << 8, 1 << 8, "Proj"},
    {1 << 14, 1 << 14, "Linear"},
    {1 << 12, 1 << 12, "ResCheck"},
    {1 << 9, 1 << 9, "Offset"},
    {1 << 13, 1 << 13, "Clamp"},
    {1 << 15, 1 << 15, "NV12WA"},
    {1 << 16, 1 << 16, "FovSampled"},
    {1 << 17, 1 << 17, "CBFovSampled"},
    {1 << 18, 1 << 18, "FbFetch"},
};
static constexpr Item BufferItems[] = {
    {1 << 0, 1, "Bindless"},
    {1 << 0, 0, "NonBindless"},
    {1 << 6, 1 << 6, "Signed"},
    {1 << 25, 1 << 25, "FromImage"},
    {3 << 1, 2 << 1, "SBuf"},
    {3 << 1, 1 << 1, "RawBuf"},
    {3 << 1, 3 << 1, "Buf"},
    {31 << 1, 1 << 3, "Tex1D"},
    {31 << 1, 2 << 3, "Tex2D"},
    {31 << 1, 3 << 3, "Tex3D"},
    {31 << 1, 4 << 3, "TexCube"},
    {1 << 7, 1 << 7, "Scalar"},
    {1 << 8, 1 << 8, "Array"},
    {1 << 9, 1 << 9, "ImageRW"},
    {1 << 10, 1 << 10, "ImagePackedWrite"},
    {1 << 11, 1 << 11, "Rck"},
};
static constexpr Item ConstantItems[] = {{1, 1, "Bindless"},
                                         {1, 0, "NonBindless"}};
static constexpr uint32_t All = ~0u;
static constexpr Item FloatModes[] = {{All, 1, "Bias"},
                                      {All, 2, "Level"},
                                      {All, 3, "QuadGrad"},
                                      {All, 4, "PixelGrad"}};
static constexpr Item IntegerModes[] = {{All, 1, "Level"},
                                        {All, 2, "Multisample"}};

static void decode(const CallInst &Call, unsigned Operand, ArrayRef<Item> Items,
                   Comment &Line) {
  auto *Word = dyn_cast<ConstantInt>(Call.getArgOperand(Operand));
  if (!Word)
    return;
  for (const Item &I : Items) {
    uint32_t Bits = Word->getZExtValue() & I.Mask;
    if (Bits == I.Value)
      Line.add(I.Text);
    else if (I.Value == Number && Bits)
      Line.add(I.Text) << (Bits >> countTrailingZeros(I.Mask));
  }
}

static void decodeCall(const CallInst &Call, Comment &Line) {
  switch (KGPU::getIntrinsicID(Call)) {
  case Intrinsic::kgpu_fsample:
  case Intrinsic::kgpu_fsample16_packed:
    decode(Call, 4, FloatModes, Line);
    decode(Call, 0, TextureItems, Line);
    break;
  case Intrinsic::kgpu_isample:
    decode(Call, 4, IntegerModes, Line);
    decode(Call, 0, TextureItems, Line);
    break;
  case Intrinsic::kgpu_ldc:
    decode(Call, 0, ConstantItems, Line);
    break;
  case Intrinsic::kgpu_load_uav:
  case Intrinsic::kgpu_store_uav:
    decode(Call, 0, BufferItems, Line);
    break;
  }
}

// The IR writes a constant in decimal only if six digits give its exact value,
// and never one of half precision.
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
