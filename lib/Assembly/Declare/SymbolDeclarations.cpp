//===- SymbolDeclarations.cpp - What a program takes and gives ------------===//

#include "Assembly/Declare/DeclarationAnalyzer.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

namespace {
class SymbolAnalyzer : DeclarationAnalyzer {
public:
  using DeclarationAnalyzer::DeclarationAnalyzer;
  bool analyzeSymbol();
  bool analyzeStreamOutput();

private:
  bool readName();
  bool trimName(StringRef Name, bool CutsSuffix);
  bool checkNameLength();

  bool checkArraySize();
  bool checkStream();
  bool checkSymbolRegister();
  bool checkStreamRegister();
  bool countRegisters(const AsmRegister &R, bool Wraps);
  bool checkDataType();

  /// Whether the symbol is listed; in other modes, some are not.
  enum class Listing { Refused, Ignored, Listed };
  Listing checkType();
  bool checkModes(unsigned First, bool TakesBuiltin);

  std::string Name;
};
} // namespace

enum { Vertex = 0, Fragment = 1 };

//===----------------------------------------------------------------------===//
// Names
//===----------------------------------------------------------------------===//

bool SymbolAnalyzer::trimName(StringRef Written, bool CutsSuffix) {
  StringRef Trimmed = Written.ltrim('_');
  if (Trimmed.empty())
    Trimmed = Written;
  if (CutsSuffix)
    Trimmed = Trimmed.take_until([](char C) { return C == '_'; });
  Name = Trimmed.str();
  return Trimmed == Written ||
         check(S.Operands[0].Span, Messages::TrimmedName, Written, Trimmed);
}

bool SymbolAnalyzer::readName() {
  const Operand &O = S.Operands[0];
  if (!expectNoFlagsAt(0))
    return false;
  if (const auto *R = O.as<AsmRegister>())
    return trimName(R->Name, /*CutsSuffix=*/false);
  if (const auto *Plain = O.as<Identifier>())
    return trimName(Plain->Name, /*CutsSuffix=*/false);
  const auto *Selecting = O.as<IdentReg>();
  if (!Selecting)
    return fail(O.Span, Messages::WrongSymbolName);
  if (!trimName(Selecting->Name, /*CutsSuffix=*/true))
    return false;
  Name += "." + Selecting->Swizzle.Value.str();
  return true;
}

bool SymbolAnalyzer::checkNameLength() {
  constexpr size_t Length = 80;
  return Name.size() < Length ||
         check(S.Operands[0].Span, Messages::LongSymbolName, Length,
               Name.substr(0, Length - 1));
}

//===----------------------------------------------------------------------===//
// Places
//===----------------------------------------------------------------------===//

/// Whether \p Word is one of \p Files with a number behind it.
static bool isNumbered(StringRef Word, std::initializer_list<StringRef> Files) {
  const StringRef File = Word.rtrim("0123456789");
  int32_t Number;
  return any_of(Files,
                [&](StringRef F) { return F.equals_insensitive(File); }) &&
         !Word.drop_front(File.size()).getAsInteger(10, Number);
}

/// The name of something that is no register, with components or without.
static StringRef getPlainName(const Operand &O) {
  if (const auto *Plain = O.as<Identifier>())
    return Plain->Name;
  if (const auto *Selecting = O.as<IdentReg>())
    return Selecting->Name;
  return "";
}

bool SymbolAnalyzer::checkArraySize() {
  const Operand &O = S.Operands[1];
  if (!expectNoFlagsAt(1))
    return false;
  const auto *M = O.as<MemoryAccess>();
  if (!M)
    return fail(O.Span, Messages::NoArraySize);
  if (M->Type)
    return fail(O.Span, Messages::WrongArraySize,
                "cannot have an explicit memory type");
  if (!M->Offset || M->Base || M->OffsetRegister || M->Shift)
    return fail(O.Span, Messages::WrongArraySize,
                "must be an immediate index (e.g. [0])");
  return M->Offset->Value >= 0 ||
         fail(O.Span, Messages::WrongArraySize, "must be positive");
}

bool SymbolAnalyzer::checkStream() {
  const Operand &O = S.Operands[1];
  if (!expectNoFlagsAt(1))
    return false;
  const auto *Stream = O.as<Identifier>();
  return (Stream && isNumbered(Stream->Name, {"m"})) ||
         fail(O.Span, Messages::WrongStream);
}

bool SymbolAnalyzer::countRegisters(const AsmRegister &R, bool Wraps) {
  const bool IsGeneral =
      R.Type == AsmRegisterType::R || R.Type == AsmRegisterType::Hr;
  const RegisterOperand First{
      IsGeneral ? RegisterType::Gpr : RegisterType::Constant,
      getPrecision(R.Type), /*Relative=*/false, uint32_t(R.Index) * 4 + Wraps};
  return countRegisterUse(First, First.Width, S.Operands[2].Span, 3);
}

static bool isVectorFile(AsmRegisterType Type) {
  static constexpr AsmRegisterType Files[] = {
      AsmRegisterType::R, AsmRegisterType::Hr, AsmRegisterType::C,
      AsmRegisterType::Hc};
  return is_contained(Files, Type);
}

bool SymbolAnalyzer::checkSymbolRegister() {
  const Operand &O = S.Operands[2];
  if (!expectNoFlagsAt(2))
    return false;
  const auto *R = O.as<AsmRegister>();
  if (!R)
    return isNumbered(getPlainName(O), {"v", "s", "t", "memid"}) ||
           fail(O.Span, Messages::WrongSymbolRegister);
  if (R->Type == AsmRegisterType::Sr)
    return (R->Index >= 48 && R->Index < 56) ||
           fail(O.Span, Messages::WrongSymbolUniform);
  if (!isVectorFile(R->Type))
    return fail(O.Span, Messages::WrongSymbolRegister);
  const bool Wraps =
      R->Swizzle && StringRef(R->Swizzle->Value.lower()).contains("wx");
  return countRegisters(*R, Wraps);
}

bool SymbolAnalyzer::checkStreamRegister() {
  const Operand &O = S.Operands[2];
  if (!expectNoFlagsAt(2))
    return false;
  const auto *R = O.as<AsmRegister>();
  if (R && isVectorFile(R->Type))
    return countRegisters(*R, /*Wraps=*/false);
  return isNumbered(getPlainName(O), {"v"}) ||
         fail(O.Span, Messages::WrongStreamRegister);
}

//===----------------------------------------------------------------------===//
// Types and modes
//===----------------------------------------------------------------------===//

bool SymbolAnalyzer::checkDataType() {
  return expectNoFlagsAt(3) &&
         (getKeyword(S.Operands[3], KeywordKind::SymbolDataType) ||
          fail(S.Operands[3].Span, Messages::WrongSymbolDataType));
}

SymbolAnalyzer::Listing SymbolAnalyzer::checkType() {
  const Operand &O = S.Operands[4];
  if (!expectNoFlagsAt(4))
    return Listing::Refused;
  const KeywordAttrs *Type = getKeyword(O, KeywordKind::SymbolType);
  if (!Type) {
    fail(O.Span, Messages::WrongSymbolType);
    return Listing::Refused;
  }
  const bool IsVertex = A.ShaderMode == unsigned(Vertex);
  bool GoesOn;
  if (Type->Text == "attribute" && !IsVertex)
    GoesOn = check(O.Span, Messages::AttributeOutsideVertex);
  else if (Type->Text == "varying" && !IsVertex &&
           A.ShaderMode != unsigned(Fragment))
    GoesOn = check(O.Span, Messages::VaryingElsewhere);
  else if (Type->Text == "constant")
    GoesOn = check(S.span(), Messages::ConstantAsSymbol);
  else
    return Listing::Listed;
  return GoesOn ? Listing::Ignored : Listing::Refused;
}

bool SymbolAnalyzer::checkModes(unsigned First, bool TakesBuiltin) {
  for (unsigned Number = First; Number < S.Operands.size(); ++Number) {
    const Operand &O = S.Operands[Number];
    if (getKeyword(O, KeywordKind::SemanticMode) ||
        getKeyword(O, KeywordKind::SamplingMode) ||
        getKeyword(O, KeywordKind::InterpolationMode))
      continue;
    const KeywordAttrs *Type = getKeyword(O, KeywordKind::SymbolType);
    if (!Type || !Type->Text.startswith("built"))
      return fail(O.Span, Messages::WrongSymbolMode, Number);
    const bool IsOutput = Type->Text.contains("out");
    if (!TakesBuiltin &&
        !check(O.Span, Messages::UselessBuiltin, IsOutput ? "OUTPUT" : "INPUT",
               IsOutput ? "output" : "input"))
      return false;
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Declarations
//===----------------------------------------------------------------------===//

bool SymbolAnalyzer::analyzeSymbol() {
  if (!expectOperands(5, 8, Messages::WrongSymbolOperands) || !readName() ||
      !checkArraySize() || !checkSymbolRegister() || !checkDataType())
    return false;
  const Listing Result = checkType();
  if (Result != Listing::Listed)
    return Result == Listing::Ignored;
  return checkNameLength() && checkModes(5, /*TakesBuiltin=*/false);
}

bool SymbolAnalyzer::analyzeStreamOutput() {
  return expectOperands(4, 7, Messages::WrongStreamOperands) && readName() &&
         checkNameLength() && checkStream() && checkStreamRegister() &&
         checkDataType() && checkModes(4, /*TakesBuiltin=*/true);
}

bool llvm::KGPU::Asm::analyze_dcl_symbol(AsmAnalyzer &A,
                                         const AsmInstruction &S,
                                         ShaderInstruction &I) {
  return SymbolAnalyzer(A, S, I).analyzeSymbol();
}

bool llvm::KGPU::Asm::analyze_dcl_stream_output(AsmAnalyzer &A,
                                                const AsmInstruction &S,
                                                ShaderInstruction &I) {
  return SymbolAnalyzer(A, S, I).analyzeStreamOutput();
}
