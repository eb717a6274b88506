//===- ResourceDeclarations.cpp - Check texture and buffer declarations ---===//

#include "Assembly/Declare/DeclarationAnalyzer.h"
#include "llvm/ADT/StringExtras.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

namespace {
// Checks declarations that bind textures, buffers and their addresses, and stores them in the
// tables of Records. Initial texture reads come in two forms: a declaration for a single field,
// which declares a number, and a whole entry with 7 or 10 operands. Both forms look up their
// fields in TextureFields, whose order is also the order of the operands in a whole entry.
// Resources and buffer addresses are appended after all their operands have passed, while a
// texture entry is appended first and filled in place.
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

/// A field of an initial texture read, which the hardware executes before the
/// shader starts.
struct TextureField {
  // Compared with the end of the operation's name without regard to case, and also shown in
  // messages.
  StringLiteral Name;
  const Message *Wrong;
  // The member pointer lets analyzeTexture() store operand N through row N without a case for each
  // field.
  KGPUObj::u32 KGPUInitialTextureEntry::*Field;
};
} // namespace

static constexpr TextureField TextureFields[] = {
    {"UID", &Messages::WrongTextureUID,
     &KGPUInitialTextureEntry::CoordinateSlot},
    {"SampleID", &Messages::WrongSampleID,
     &KGPUInitialTextureEntry::SamplerSlot},
    {"TextureID", &Messages::WrongTextureID,
     &KGPUInitialTextureEntry::TextureSlot},
    {"DstID", &Messages::WrongDstID, &KGPUInitialTextureEntry::Register},
    {"DstMask", &Messages::WrongDstMask, &KGPUInitialTextureEntry::WriteMask},
    {"DstDataType", &Messages::WrongTextureType,
     &KGPUInitialTextureEntry::DataType},
    {"OpCode", &Messages::WrongTextureOpCode,
     &KGPUInitialTextureEntry::Operation},
    {"BindlessEn", &Messages::WrongBindless, &KGPUInitialTextureEntry::Flags},
    {"BindlessIndexS", &Messages::WrongBindlessSampler,
     &KGPUInitialTextureEntry::BindlessSampler},
    {"BindlessIndexT", &Messages::WrongBindlessTexture,
     &KGPUInitialTextureEntry::BindlessTexture}};
// These are row numbers in TextureFields and operand numbers of a whole entry alike, so they must
// change along with the order of the rows.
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
  // Other kinds of descriptors have no table here, so they get a message of their own.
  if (Resource->Kind != Descriptor::Texture &&
      Resource->Kind != Descriptor::Resource)
    return fail(S.Operands[0].Span, Messages::UndeclaredResource);
  if (!expectNoFlagsAt(1))
    return false;
  const KeywordAttrs *Type =
      getKeyword(S.Operands[1], KeywordKind::ResourceReturnType);
  if (!Type)
    return fail(S.Operands[1].Span, Messages::WrongResource, 1,
                "a resource return type");
  if (!expectNoFlagsAt(2))
    return false;
  const KeywordAttrs *Dimension =
      getKeyword(S.Operands[2], KeywordKind::ResourceDimension);
  if (!Dimension)
    return fail(S.Operands[2].Span, Messages::WrongResource, 2,
                "a resource dimension type");
  if (!expectNoFlagsAt(3))
    return false;
  // This has to pass before the stride is dereferenced in the new row below.
  if (!isDecimalNumber(S.Operands[3]))
    return fail(S.Operands[3].Span, Messages::WrongStride);
  // After the test of the kind above, anything but a texture is a Descriptor::Resource.
  auto &Table = Resource->Kind == Descriptor::Texture ? Records.Textures
                                                      : Records.WritableBuffers;
  // The values follow the order of the members in ResourceEntry: index, return type, dimension,
  // stride.
  Table.push_back({uint32_t(Resource->Index.Value), Type->Value,
                   Dimension->Value, uint32_t(*getDecimal(S.Operands[3]))});
  return true;
}

bool BindingAnalyzer::analyzeBufferAddress() {
  if (!expectOperands(2, 2, Messages::WrongAddressOperands))
    return false;
  if (!isDecimalNumber(S.Operands[0]))
    return fail(S.Operands[0].Span, Messages::WrongBufferOperand, 0,
                "an unsigned 32-bit integer immediate");
  RegisterOperand R;
  // R is filled from operand 1, and its index then goes into two tables, which must name the same
  // register.
  if (!getConstant(1, R, Messages::WrongBufferOperand, 1,
                   "a constant register"))
    return false;
  Records.BufferAddresses.push_back(
      {uint32_t(*getDecimal(S.Operands[0])), R.Index});
  // The register is also listed as a constant, a full-precision unsigned integer. Fields that
  // aren't set below stay zero.
  KGPUConstTable Address = {};
  Address.Reg = R.Index;
  Address.DataType = uint32_t(KGPUArgDataType::UInt32);
  Address.FullPrecision = 1;
  Records.Constants.push_back(Address);
  return true;
}

//===----------------------------------------------------------------------===//
// Initial texture reads
//===----------------------------------------------------------------------===//

/// Checks a declaration of a single field.
bool BindingAnalyzer::analyzeTextureField() {
  if (!expectOneOperand())
    return false;
  // DCL_PS_TEX_DSTMASK leaves DSTMASK, which matches the row DstMask. Each operation that is sent
  // to this method needs a row, since the row found is dereferenced for the message.
  const StringRef Name = Op.Name.drop_front(StringRef("DCL_PS_TEX_").size());
  const auto *Field = find_if(TextureFields, [&](const TextureField &F) {
    return F.Name.equals_insensitive(Name);
  });
  const Operand &O = S.Operands[0];
  const bool IsType = Field == &TextureFields[DstDataType];
  // The data type has an upper limit that the other fields lack: 5 passes, 6 fails.
  if (!isNumber(O) || (IsType && O.as<Literal>()->Value > 5))
    return fail(O.Span, *Field->Wrong, "Operand");
  return declare(O.as<Literal>()->Value);
}

bool BindingAnalyzer::checkTextureField(unsigned Number) {
  const Operand &O = S.Operands[Number];
  if (!expectNoFlagsAt(Number))
    return false;
  // The form is tested first because getDecimal() is dereferenced for the limit of the data type.
  if (!isDecimalNumber(O) || (Number == DstDataType && *getDecimal(O) > 5))
    return fail(
        O.Span, *TextureFields[Number].Wrong,
        (TextureFields[Number].Name + " (operand " + Twine(Number) + ")")
            .str());
  // Operand 7 exists only in the long form. If it is 0, the entry isn't bindless despite the
  // operands given for that, which is reported.
  return Number != BindlessEn || *getDecimal(O) ||
         check(O.Span, Messages::UselessBindless);
}

/// Counts r0, which holds the coordinates, and the destination.
bool BindingAnalyzer::countTextureUse() {
  // Odd data types are full precision and even ones half, so 3 counts a full register and 2 a half
  // one.
  const bool IsFull = *getDecimal(S.Operands[DstDataType]) % 2;
  // The number of bits set in the mask is the number of components written: a mask of 11 (binary
  // 1011) gives 3.
  const unsigned Components = countPopulation(*getDecimal(S.Operands[DstMask]));
  const RegisterOperand R{
      RegisterType::Gpr, IsFull ? Precision::Full : Precision::Half,
      /*Relative=*/false, uint32_t(*getDecimal(S.Operands[DstID]))};
  // Registers are numbered by component, four to a register, so index 3 is the last component of
  // r0. The destination adds one less than its component count: DstID 4 with three components
  // reaches index 6. An empty mask adds 0 instead of wrapping below zero.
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
  // The short form ends before BindlessEn, with fields 0 to 6. The long form has all ten rows.
  if (Count != 7 && Count != std::size(TextureFields))
    return fail(S.span(), Messages::WrongInitialTextureOperands, Count);
  // Tested before the new entry is added, so the table never grows beyond four entries here.
  if (Records.InitialTextures.size() == MaxTextures)
    return fail(S.span(), Messages::FifthTexture);
  // The reference stays valid because nothing else is appended to this table before the method
  // returns.
  KGPUInitialTextureEntry &Entry = Records.InitialTextures.emplace_back();
  // In the short form the loop doesn't reach the bindless fields, which keep this zero.
  Entry = {};
  for (unsigned Number = 0; Number != Count; ++Number) {
    if (!checkTextureField(Number))
      return false;
    Entry.*TextureFields[Number].Field = *getDecimal(S.Operands[Number]);
  }
  // The loop stored the plain operand, so any number other than 0, such as 2, is turned into the
  // one flag here.
  Entry.Flags = Entry.Flags ? KGPUInitialTextureEntry::Bindless : 0;
  // Must follow the loop, which has made sure that the operands dereferenced there are decimal
  // numbers.
  return countTextureUse();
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
