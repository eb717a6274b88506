//===- ResourceDeclarations.cpp - Textures and buffers of a program -------===//

#include "Assembly/Declare/DeclarationAnalyzer.h"
#include "llvm/ADT/StringExtras.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

namespace {
class BindingAnalyzer : DeclarationAnalyzer {
public:
  using DeclarationAnalyzer::DeclarationAnalyzer;
  bool analyzeResource();
  bool analyzeBufferAddress();
  bool analyzeTextureField();
  bool analyzeTexture();

private:
  bool checkTextureField(unsigned Number);
  bool countTextureUse();
};

/// What tells which texture a program reads before it starts.
struct TextureField {
  StringLiteral Name;
  const Message *Wrong;
};
} // namespace

static constexpr TextureField TextureFields[] = {
    {"UID", &Messages::WrongTextureUID},
    {"SampleID", &Messages::WrongSampleID},
    {"TextureID", &Messages::WrongTextureID},
    {"DstID", &Messages::WrongDstID},
    {"DstMask", &Messages::WrongDstMask},
    {"DstDataType", &Messages::WrongTextureType},
    {"OpCode", &Messages::WrongTextureOpCode},
    {"BindlessEn", &Messages::WrongBindless},
    {"BindlessIndexS", &Messages::WrongBindlessSampler},
    {"BindlessIndexT", &Messages::WrongBindlessTexture}};
enum { DstID = 3, DstMask = 4, DstDataType = 5, BindlessEn = 7 };

//===----------------------------------------------------------------------===//
// Resources
//===----------------------------------------------------------------------===//

bool BindingAnalyzer::analyzeResource() {
  if (!expectOperands(4, 4, Messages::NotFourOperands) || !expectNoFlagsAt(0))
    return false;
  const auto *Resource = S.Operands[0].as<DescriptorToken>();
  if (!Resource)
    return fail(S.Operands[0].Span, Messages::WrongResource, 0,
                "a resource descriptor (t# for texture, u# for uav)");
  if (Resource->Kind != Descriptor::Texture &&
      Resource->Kind != Descriptor::Resource)
    return fail(S.Operands[0].Span, Messages::UndeclaredResource);
  if (!expectNoFlagsAt(1))
    return false;
  if (!getKeyword(S.Operands[1], KeywordKind::ResourceReturnType))
    return fail(S.Operands[1].Span, Messages::WrongResource, 1,
                "a resource return type");
  if (!expectNoFlagsAt(2))
    return false;
  if (!getKeyword(S.Operands[2], KeywordKind::ResourceDimension))
    return fail(S.Operands[2].Span, Messages::WrongResource, 2,
                "a resource dimension type");
  return expectNoFlagsAt(3) &&
         (isDecimalNumber(S.Operands[3]) ||
          fail(S.Operands[3].Span, Messages::WrongStride));
}

bool BindingAnalyzer::analyzeBufferAddress() {
  if (!expectOperands(2, 2, Messages::WrongAddressOperands))
    return false;
  if (!isDecimalNumber(S.Operands[0]))
    return fail(S.Operands[0].Span, Messages::WrongBufferOperand, 0,
                "an unsigned 32-bit integer immediate");
  RegisterOperand R;
  return getConstant(1, R, Messages::WrongBufferOperand, 1,
                     "a constant register");
}

//===----------------------------------------------------------------------===//
// Textures that are read before the program starts
//===----------------------------------------------------------------------===//

/// One field alone.
bool BindingAnalyzer::analyzeTextureField() {
  if (!expectOneOperand())
    return false;
  const StringRef Name = Op.Name.drop_front(StringRef("DCL_PS_TEX_").size());
  const auto *Field = find_if(TextureFields, [&](const TextureField &F) {
    return F.Name.equals_insensitive(Name);
  });
  const Operand &O = S.Operands[0];
  const bool IsType = Field == &TextureFields[DstDataType];
  return (isNumber(O) && (!IsType || O.as<Literal>()->Value <= 5)) ||
         fail(O.Span, *Field->Wrong, "Operand");
}

bool BindingAnalyzer::checkTextureField(unsigned Number) {
  const Operand &O = S.Operands[Number];
  if (!expectNoFlagsAt(Number))
    return false;
  if (!isDecimalNumber(O) || (Number == DstDataType && *getDecimal(O) > 5))
    return fail(
        O.Span, *TextureFields[Number].Wrong,
        (TextureFields[Number].Name + " (operand " + Twine(Number) + ")")
            .str());
  return Number != BindlessEn || *getDecimal(O) ||
         check(O.Span, Messages::UselessBindless);
}

/// Coordinates come in r0.
bool BindingAnalyzer::countTextureUse() {
  const bool IsFull = *getDecimal(S.Operands[DstDataType]) % 2;
  const unsigned Components = countPopulation(*getDecimal(S.Operands[DstMask]));
  const RegisterOperand R{
      RegisterType::Gpr, IsFull ? Precision::Full : Precision::Half,
      /*Relative=*/false, uint32_t(*getDecimal(S.Operands[DstID]))};
  return countRegisterUse(
             {RegisterType::Gpr, Precision::Full, /*Relative=*/false, 3},
             Precision::Full, S.span()) &&
         countRegisterUse(R, R.Width, S.Operands[DstID].Span,
                          Components ? Components - 1 : 0,
                          "additional component count");
}

bool BindingAnalyzer::analyzeTexture() {
  constexpr unsigned MaxTextures = 4;
  const unsigned Count = S.Operands.size();
  if (!expectPlain())
    return false;
  if (Count != 7 && Count != std::size(TextureFields))
    return fail(S.span(), Messages::WrongInitialTextureOperands, Count);
  if (A.NumInitialTextures == MaxTextures)
    return fail(S.span(), Messages::FifthTexture);
  ++A.NumInitialTextures;
  return all_of(seq(0u, Count),
                [&](unsigned I) { return checkTextureField(I); }) &&
         countTextureUse();
}

#define ANALYSIS(NAME, STEP)                                                   \
  bool llvm::KGPU::Asm::NAME(AsmAnalyzer &A, const AsmInstruction &S,          \
                             ShaderInstruction &I) {                           \
    return BindingAnalyzer(A, S, I).STEP();                                    \
  }
ANALYSIS(analyze_dcl_resource, analyzeResource)
ANALYSIS(analyze_dcl_dx_uav, analyzeBufferAddress)
ANALYSIS(analyze_dcl_ps_tex, analyzeTextureField)
ANALYSIS(analyze_dcl_initial_tex_entry, analyzeTexture)
