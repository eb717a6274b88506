//===- ContentDeclarations.cpp - Check declarations of constant data ------===//
//
// Constants in registers, the contents of a constant buffer, the mapping of
// constant buffers to registers, and a program object in base64 as the base of
// the output.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Declare/DeclarationAnalyzer.h"
#include "llvm/ADT/StringExtras.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

namespace {
class ContentAnalyzer : DeclarationAnalyzer {
public:
  using DeclarationAnalyzer::DeclarationAnalyzer;
  bool analyzeBaseObject();
  bool analyzeConstantBuffer();
  bool analyzeConstant();
  bool analyzeMapping();

private:
  bool checkComponentCount();
  bool failInString(const String &Text, size_t Index, const Message &M,
                    StringRef Argument = "");
};
} // namespace

//===----------------------------------------------------------------------===//
// Program objects
//===----------------------------------------------------------------------===//

bool ContentAnalyzer::failInString(const String &Text, size_t Index,
                                   const Message &M, StringRef Argument) {
  return fail({uint32_t(Text.Open.end() + Index), 1}, M, Argument);
}

/// Returns the value of a base64 digit. The last one is a comma instead of a
/// slash.
static Optional<unsigned> getBase64Value(char C) {
  static constexpr StringLiteral Alphabet =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+,";
  const size_t Value = Alphabet.find(C);
  return Value == StringRef::npos ? None : Optional<unsigned>(Value);
}

/// Decodes a base64 string with optional whitespace. Ends after a group with
/// padding.
bool ContentAnalyzer::analyzeBaseObject() {
  if (!expectOneOperand())
    return false;
  const auto *Text = S.Operands[0].as<String>();
  if (!Text)
    return fail(S.Operands[0].Span, Messages::WrongDeclaration, "a string");
  std::string Object;
  uint32_t Group = 0;
  unsigned InGroup = 0, NumPadded = 0;
  for (const char &C : Text->Value) {
    if (isSpace(C))
      continue;
    const Optional<unsigned> Bits = getBase64Value(C);
    if (!Bits && C != '=')
      return failInString(*Text, &C - Text->Value.data(), Messages::NotBase64,
                          StringRef(&C, 1));
    // After the first "=", the rest of the group is padding.
    NumPadded += NumPadded || C == '=';
    Group = Group << 6 | Bits.getValueOr(0);
    if (++InGroup != 4)
      continue;
    InGroup = 0;
    for (unsigned Byte = 0; Byte + NumPadded < 3; ++Byte)
      Object += char(Group >> (16 - 8 * Byte));
    if (NumPadded)
      break;
  }
  if (InGroup)
    return failInString(*Text, Text->Value.size() - 1,
                        Messages::IncompleteBase64);
  Records.BaseObject = std::move(Object);
  return true;
}

//===----------------------------------------------------------------------===//
// Constants
//===----------------------------------------------------------------------===//

bool ContentAnalyzer::analyzeConstantBuffer() {
  if (!expectOneOperand())
    return false;
  const auto *Sets = S.Operands[0].as<ICBLiteralSet>();
  if (!Sets)
    return fail(S.Operands[0].Span, Messages::WrongDeclaration,
                "a set of literal values");
  // Keeps words of an earlier declaration that this one doesn't define.
  Records.ImmediateBuffer.resize(Sets->Sets.size());
  for (const auto &Entry : enumerate(Sets->Sets)) {
    const auto &Literals = Entry.value().Value;
    if (Literals.size() > 4)
      return fail(Entry.value().Span, Messages::LongBufferEntry, Entry.index());
    for (const auto &L : enumerate(Literals)) {
      if (L.value().Value.Type == Literal::Named)
        return fail(L.value().Span, Messages::NamedFloatInBuffer);
      Records.ImmediateBuffer[Entry.index()][L.index()] =
          uint32_t(L.value().Value.Value);
    }
  }
  return true;
}

bool ContentAnalyzer::analyzeConstant() {
  if (!expectOperands(3, 6, Messages::WrongConstantOperands) ||
      !expectNoFlagsAt(0))
    return false;
  const KeywordAttrs *Type =
      getKeyword(S.Operands[0], KeywordKind::SymbolDataType);
  if (!Type || Type->Text.endswith("int8") || Type->Text == "image")
    return fail(S.Operands[0].Span, Messages::WrongConstantType);
  RegisterOperand R;
  if (!expectNoFlagsAt(1) ||
      !getConstant(1, R, Messages::WrongConstantRegister) ||
      !countRegisterUse(R, R.Width, S.Operands[1].Span))
    return false;
  KGPUConstTable Constant = {};
  Constant.Reg = R.Index;
  Constant.DataType = getDataTypeCode(*Type);
  Constant.FullPrecision = R.Width == Precision::Full;
  for (unsigned Number = 2; Number != S.Operands.size(); ++Number) {
    const Operand &O = S.Operands[Number];
    if (!expectNoFlagsAt(Number))
      return false;
    const auto *L = O.as<Literal>();
    if (!L || L->Half || L->Type == Literal::Named)
      return fail(O.Span, Messages::WrongConstantValue, Number);
    Constant.Value[Number - 2] = uint32_t(L->Value);
  }
  Records.Constants.push_back(Constant);
  return true;
}

/// Checks an operand like "[4]".
bool ContentAnalyzer::checkComponentCount() {
  const Operand &O = S.Operands[2];
  const auto *M = O.as<MemoryAccess>();
  if (!M)
    return fail(O.Span, Messages::NoComponentCount);
  if (M->Type)
    return fail(O.Span, Messages::CountWithMemoryType);
  if (M->Base)
    return fail(O.Span, Messages::CountWithRegister, "a base");
  if (M->OffsetRegister)
    return fail(O.Span, Messages::CountWithRegister, "an offset");
  return M->Offset || fail(O.Span, Messages::NoComponentCount);
}

bool ContentAnalyzer::analyzeMapping() {
  if (!expectOperands(4, 4, Messages::NotFourOperands) || !expectNoFlagsAt(0))
    return false;
  const Operand &TypeName = S.Operands[0];
  const KeywordAttrs *Type = getKeyword(TypeName, KeywordKind::SymbolDataType);
  if (!Type)
    return fail(TypeName.Span, Messages::WrongMappingType);
  RegisterOperand R;
  if (!expectNoFlagsAt(1) ||
      !getConstant(1, R, Messages::WrongMappingRegister) ||
      !expectNoFlagsAt(2) || !checkComponentCount() || !expectNoFlagsAt(3))
    return false;
  const auto *Access = S.Operands[3].as<CBAccess>();
  if (!Access)
    return fail(S.Operands[3].Span, Messages::WrongMappingSlot);
  if (!Type->Text.startswith("float") && Type->Text != "int32")
    return fail(TypeName.Span, Messages::WrongMappingType);
  const int64_t Count = S.Operands[2].as<MemoryAccess>()->Offset->Value;
  KGPUObjConstBuffer Buffer = {};
  Buffer.Reg = R.Index;
  Buffer.FullPrecision = R.Width == Precision::Full;
  Buffer.RegFile = uint32_t(Buffer.FullPrecision ? KGPUObjRegFile::FullConst
                                                 : KGPUObjRegFile::HalfConst);
  Buffer.BufferIndex = uint32_t(Access->Index.Value);
  Buffer.Start = uint32_t(Access->Offset.Value);
  Buffer.HasWords = Type->Text != "float16";
  Buffer.Size = uint32_t(Count);
  Records.ConstantBuffers.push_back(Buffer);
  return countRegisterUse(R, R.Width, S.Operands[1].Span,
                          Count > 1 ? Count - 1 : 0, "component count");
}

#define ANALYSIS(NAME, STEP)                                                   \
  bool llvm::KGPU::Asm::NAME(AsmAnalyzer &A, const AsmInstruction &S,          \
                             ShaderInstruction &I) {                           \
    return ContentAnalyzer(A, S, I).STEP();                                    \
  }
ANALYSIS(analyze_dcl_base_object, analyzeBaseObject)
ANALYSIS(analyze_dcl_icb, analyzeConstantBuffer)
ANALYSIS(analyze_dcl_const, analyzeConstant)
ANALYSIS(analyze_dcl_cb_store_mapping, analyzeMapping)
