//===- SymbolDeclarations.cpp - Check declarations of inputs and outputs --===//

#include "Assembly/Declare/DeclarationAnalyzer.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

namespace {
// Builds one symbol record from the operands of a symbol or stream output declaration and appends
// it to a table in Records. Both public methods chain steps that each read one operand or more
// into the shared Symbol and Name, and stop at the first that fails. The register and data type
// must be read before findTable(), since it may turn them into a constant instead. Stream outputs
// skip findTable() and go straight to the outputs, with their stream number in the field for the
// array size.
class SymbolAnalyzer : DeclarationAnalyzer {
public:
  using DeclarationAnalyzer::DeclarationAnalyzer;
  bool analyzeSymbol();
  bool analyzeStreamOutput();

private:
  bool readName();
  bool trimName(StringRef Name, bool RemoveSuffix);
  bool checkNameLength();

  bool readArraySize();
  bool readStream();
  bool readSymbolRegister();
  bool readStreamRegister();
  struct Location {
    StringRef Name;
    uint32_t File; ///< Its encoding in the record.
  };
  bool readLocation(std::initializer_list<Location> Locations);
  bool readRegister(const AsmRegister &R);
  bool countRegisters(const AsmRegister &R, bool Wraps);
  bool readDataType();

  /// Finds the table for the symbol. Leaves \p Result null if the shader mode
  /// has none, or for a constant.
  using Table = std::vector<KGPUSymbolRecord>;
  bool findTable(Table *&Result);
  bool declareConstant();
  bool readModes(unsigned First, bool AcceptsBuiltin);

  void selectComponents(StringRef Letters);

  std::string Name;
  KGPUSymbolRecord Symbol = {};
};
} // namespace

// Encodings of keywords.
enum { Vertex = 0, Fragment = 1 };
// findTable() casts the encoding of a keyword to this type, so the order must stay that of the
// encodings.
enum class SymbolType {
  Input,
  Output,
  Constant,
  Attribute,
  Varying,
  Uniform,
  BuiltinInput,
  BuiltinOutput,
  Internal
};

//===----------------------------------------------------------------------===//
// Names
//===----------------------------------------------------------------------===//

bool SymbolAnalyzer::trimName(StringRef Written, bool RemoveSuffix) {
  // Leading underscores are dropped, but a name that consists of nothing else is kept as written.
  StringRef Trimmed = Written.ltrim('_');
  if (Trimmed.empty())
    Trimmed = Written;
  // Cuts at the next underscore, so "_v2_tex0" becomes "v2".
  if (RemoveSuffix)
    Trimmed = Trimmed.take_until([](char C) { return C == '_'; });
  Name = Trimmed.str();
  // Name is already set at this point, so the trimmed name is used if check() lets the declaration
  // go on.
  return Trimmed == Written ||
         check(S.Operands[0].Span, Messages::TrimmedName, Written, Trimmed);
}

bool SymbolAnalyzer::readName() {
  const Operand &O = S.Operands[0];
  if (!expectNoFlagsAt(0))
    return false;
  // A name that reads as a register is accepted as well, and its text is what counts here.
  if (const auto *R = O.as<AsmRegister>())
    return trimName(R->Name, /*RemoveSuffix=*/false);
  if (const auto *Plain = O.as<Identifier>())
    return trimName(Plain->Name, /*RemoveSuffix=*/false);
  const auto *Selecting = O.as<IdentReg>();
  if (!Selecting)
    return fail(O.Span, Messages::WrongSymbolName);
  // The suffix has to go before the digits are collected, or the 0 of "v2_tex0" would become part
  // of the index.
  if (!trimName(Selecting->Name, /*RemoveSuffix=*/true))
    return false;
  // The digits in the name are the index of the input or output.
  std::string Digits;
  // Digits are taken from anywhere in the name and joined, so "a1b2" gives 12.
  copy_if(Name, std::back_inserter(Digits), isDigit);
  uint64_t Index = 0;
  // A number too large for 64 bits becomes the largest one instead of an error, and a name without
  // digits has index 0.
  if (!Digits.empty() && StringRef(Digits).getAsInteger(10, Index))
    Index = UINT64_MAX;
  Symbol.Descriptor = Index;
  Symbol.ComponentMask = getComponents(Selecting->Swizzle.Value);
  // Added after trimming, so the record shows both parts, as in "v2.xy".
  Name += "." + Selecting->Swizzle.Value.str();
  return true;
}

bool SymbolAnalyzer::checkNameLength() {
  constexpr size_t Length = sizeof(Symbol.Name);
  // One byte stays free for the terminating null, which is there because Symbol starts zeroed. The
  // copy comes before the message, so the record has the shortened name if check() lets it pass.
  Name.copy(Symbol.Name, Length - 1);
  return Name.size() < Length ||
         check(S.Operands[0].Span, Messages::LongSymbolName, Length,
               Name.substr(0, Length - 1));
}

//===----------------------------------------------------------------------===//
// Registers and other locations
//===----------------------------------------------------------------------===//

/// Returns the number in a word like "memid3" if it begins with \p File.
static Optional<uint32_t> getNumber(StringRef Word, StringRef File) {
  // Signed, so that "v-1" is read as a number and then rejected for being negative. It has no
  // initial value and is read only after the conversion has succeeded.
  int32_t Number;
  if (!Word.startswith_insensitive(File) ||
      Word.drop_front(File.size()).getAsInteger(10, Number) || Number < 0)
    return None;
  return Number;
}

/// Returns the name of an operand that isn't a register, without its swizzle.
static StringRef getPlainName(const Operand &O) {
  if (const auto *Plain = O.as<Identifier>())
    return Plain->Name;
  if (const auto *Selecting = O.as<IdentReg>())
    return Selecting->Name;
  // An empty name begins with none of the prefixes, so the operand matches no location.
  return "";
}

void SymbolAnalyzer::selectComponents(StringRef Letters) {
  constexpr StringLiteral Components = "xyzw";
  // The position is the slot and the letter the component: "xz" gives 0 and 2, then two unused
  // slots, and a count of 2. Letters other than x, y, z and w leave their slot unused.
  for (unsigned N = 0; N != 4; ++N) {
    const size_t Component = N < Letters.size()
                                 ? Components.find(toLower(Letters[N]))
                                 : StringRef::npos;
    const bool IsSelected = Component != StringRef::npos;
    Symbol.ComponentMap[N] =
        IsSelected ? Component : KGPUSymbolRecord::UnusedComponent;
    // Adds to the count instead of setting it, so this must run once for each record, starting
    // from zero.
    Symbol.NumComponents = Symbol.NumComponents + IsSelected;
  }
}

/// Reads a location that isn't a register: an input, a sampler, a texture or
/// memory.
bool SymbolAnalyzer::readLocation(std::initializer_list<Location> Locations) {
  const Operand &O = S.Operands[2];
  // The prefix must be followed by digits alone, so "memid3" matches "memid" with number 3. If
  // nothing matches, no message is given here; that is left to the callers.
  for (const Location &P : Locations)
    if (const Optional<uint32_t> Number = getNumber(getPlainName(O), P.Name)) {
      Symbol.RegFile = P.File;
      Symbol.RegIndex = *Number;
      const auto *Selecting = O.as<IdentReg>();
      selectComponents(Selecting ? Selecting->Swizzle.Value : "");
      return true;
    }
  return false;
}

bool SymbolAnalyzer::readArraySize() {
  const Operand &O = S.Operands[1];
  if (!expectNoFlagsAt(1))
    return false;
  const auto *M = O.as<MemoryAccess>();
  if (!M)
    return fail(O.Span, Messages::NoArraySize);
  if (M->Type)
    return fail(O.Span, Messages::WrongArraySize,
                "cannot have an explicit memory type");
  // Just a plain offset like [4] is accepted. A base, an offset register or a shift makes it an
  // address, not a size.
  if (!M->Offset || M->Base || M->OffsetRegister || M->Shift)
    return fail(O.Span, Messages::WrongArraySize,
                "must be an immediate index (e.g. [0])");
  // Stored before the test of the sign, but a negative size fails the declaration and its record
  // isn't appended. A size of 0 passes.
  Symbol.ArraySize = uint32_t(M->Offset->Value);
  return M->Offset->Value >= 0 ||
         fail(O.Span, Messages::WrongArraySize, "must be positive");
}

bool SymbolAnalyzer::readStream() {
  const Operand &O = S.Operands[1];
  if (!expectNoFlagsAt(1))
    return false;
  const auto *Name = O.as<Identifier>();
  // "m2" selects stream 2. Other names, and operands that aren't identifiers, leave this empty.
  const Optional<uint32_t> Stream = Name ? getNumber(Name->Name, "m") : None;
  Symbol.ArraySize = Stream.getValueOr(0);
  return Stream || fail(O.Span, Messages::WrongStream);
}

static bool isVectorFile(AsmRegisterType Type) {
  static constexpr AsmRegisterType Files[] = {
      AsmRegisterType::R, AsmRegisterType::Hr, AsmRegisterType::C,
      AsmRegisterType::Hc};
  return is_contained(Files, Type);
}

bool SymbolAnalyzer::readRegister(const AsmRegister &R) {
  // Returns false without a message, so the caller has to report it.
  if (R.Type != AsmRegisterType::Sr && !isVectorFile(R.Type))
    return false;
  // Uniform registers are recorded as general ones.
  Symbol.RegFile = R.Type == AsmRegisterType::Sr ? 0 : uint32_t(R.Type);
  Symbol.RegIndex = R.Index;
  // A single component is treated as a swizzle of one letter: component 1 selects "y", which goes
  // into the first slot. Without a component or swizzle all slots stay unused.
  if (R.Component)
    selectComponents(StringRef("xyzw").substr(R.Component->Value, 1));
  else
    selectComponents(R.Swizzle ? R.Swizzle->Value : "");
  return true;
}

bool SymbolAnalyzer::countRegisters(const AsmRegister &R, bool Wraps) {
  const bool IsGeneral =
      R.Type == AsmRegisterType::R || R.Type == AsmRegisterType::Hr;
  // Registers are counted by component, four to each, and three more follow the first. For r2 that
  // is 8 to 11; if the swizzle wraps it is 9 to 12, which includes r3.
  const RegisterOperand First{
      IsGeneral ? RegisterType::Gpr : RegisterType::Constant,
      getPrecision(R.Type), /*Relative=*/false, uint32_t(R.Index) * 4 + Wraps};
  return countRegisterUse(First, First.Width, S.Operands[2].Span, 3);
}

bool SymbolAnalyzer::readSymbolRegister() {
  const Operand &O = S.Operands[2];
  if (!expectNoFlagsAt(2))
    return false;
  const auto *R = O.as<AsmRegister>();
  // Operands that aren't registers may still name an input, sampler, texture or memory by prefix
  // and number.
  if (!R)
    return readLocation({{"v", 4}, {"s", 4}, {"t", 5}, {"memid", 7}}) ||
           fail(O.Span, Messages::WrongSymbolRegister);
  if (!readRegister(*R))
    return fail(O.Span, Messages::WrongSymbolRegister);
  // Of these registers, 48 to 55 are accepted. They return here, so they don't count as used
  // general or constant registers.
  if (R->Type == AsmRegisterType::Sr)
    return (R->Index >= 48 && R->Index < 56) ||
           fail(O.Span, Messages::WrongSymbolUniform);
  // A "w" followed by "x" means that the vector goes on in the next register, as in "zwxy".
  // Lowercasing makes "WX" count too.
  const bool Wraps =
      R->Swizzle && StringRef(R->Swizzle->Value.lower()).contains("wx");
  return countRegisters(*R, Wraps);
}

bool SymbolAnalyzer::readStreamRegister() {
  const Operand &O = S.Operands[2];
  if (!expectNoFlagsAt(2))
    return false;
  const auto *R = O.as<AsmRegister>();
  // Sr registers aren't vector files, so they end up at the error below, unlike in
  // readSymbolRegister().
  if (R && isVectorFile(R->Type))
    return readRegister(*R) && countRegisters(*R, /*Wraps=*/false);
  return readLocation({{"v", 4}}) ||
         fail(O.Span, Messages::WrongStreamRegister);
}

//===----------------------------------------------------------------------===//
// Types and modes
//===----------------------------------------------------------------------===//

bool SymbolAnalyzer::readDataType() {
  if (!expectNoFlagsAt(3))
    return false;
  const KeywordAttrs *Type =
      getKeyword(S.Operands[3], KeywordKind::SymbolDataType);
  if (!Type)
    return fail(S.Operands[3].Span, Messages::WrongSymbolDataType);
  Symbol.DataType = getDataTypeCode(*Type);
  return true;
}

/// Declares a constant register without a value instead of a symbol.
bool SymbolAnalyzer::declareConstant() {
  // The fields not set below stay zero. The name and array size of the symbol are dropped.
  KGPUConstTable Constant = {};
  Constant.Reg = Symbol.RegIndex;
  Constant.DataType = Symbol.DataType;
  Records.Constants.push_back(Constant);
  return check(S.span(), Messages::ConstantAsSymbol);
}

bool SymbolAnalyzer::findTable(Table *&Result) {
  const Operand &O = S.Operands[4];
  if (!expectNoFlagsAt(4))
    return false;
  const KeywordAttrs *Type = getKeyword(O, KeywordKind::SymbolType);
  if (!Type)
    return fail(O.Span, Messages::WrongSymbolType);
  // Without a declared shader mode this is empty and equals neither stage, so attributes and
  // varyings find no table.
  const Optional<uint32_t> Mode = Records.get("DCL_SM");
  const bool IsVertex = Mode == uint32_t(Vertex);
  // The flag depends on the keyword's text, not on its encoding.
  Symbol.Flags = Type->Text.startswith("built")
                     ? uint32_t(KGPUSymbolRecord::SystemValue)
                     : 0;
  switch (SymbolType(Type->Value)) {
  case SymbolType::Input:
  case SymbolType::BuiltinInput:
    Result = &Records.Inputs;
    return true;
  case SymbolType::Output:
  case SymbolType::BuiltinOutput:
    Result = &Records.Outputs;
    return true;
  case SymbolType::Uniform:
    Result = &Records.Uniforms;
    return true;
  case SymbolType::Internal:
    Result = &Records.Internals;
    return true;
  case SymbolType::Constant:
    // Result stays null, which tells analyzeSymbol() that there is no symbol to append.
    return declareConstant();
  case SymbolType::Attribute:
    // Outside vertex shaders the table is null, so the symbol is left out even if check() lets it
    // pass.
    Result = IsVertex ? &Records.Inputs : nullptr;
    return IsVertex || check(O.Span, Messages::AttributeOutsideVertex);
  case SymbolType::Varying:
    // A varying is written by the vertex shader and read by the fragment shader, hence the
    // different tables.
    if (IsVertex)
      Result = &Records.Outputs;
    else if (Mode == uint32_t(Fragment))
      Result = &Records.Inputs;
    return Result || check(O.Span, Messages::VaryingElsewhere);
  }
  KCLC_UNREACHABLE("a symbol type without a table");
}

bool SymbolAnalyzer::readModes(unsigned First, bool AcceptsBuiltin) {
  constexpr uint32_t PerspectiveCentre = 2;
  // Stays in place unless an operand names another interpolation mode.
  Symbol.Mode = PerspectiveCentre;
  // The remaining operands may come in any order. If two are of the same kind, the later one wins.
  for (unsigned Number = First; Number < S.Operands.size(); ++Number) {
    const Operand &O = S.Operands[Number];
    if (const auto *Meaning = getKeyword(O, KeywordKind::SemanticMode)) {
      Symbol.Usage = Meaning->Value;
      continue;
    }
    if (const auto *Sampling = getKeyword(O, KeywordKind::SamplingMode)) {
      Symbol.Sampling = Sampling->Value;
      continue;
    }
    if (const auto *Mode = getKeyword(O, KeywordKind::InterpolationMode)) {
      Symbol.Mode = Mode->Value;
      continue;
    }
    const KeywordAttrs *Type = getKeyword(O, KeywordKind::SymbolType);
    if (!Type || !Type->Text.startswith("built"))
      return fail(O.Span, Messages::WrongSymbolMode, Number);
    // A stream output has no operand for the symbol type, so this keyword is what marks it as a
    // system value. For a symbol, findTable() has set the flag already, and the keyword is merely
    // reported.
    if (AcceptsBuiltin) {
      Symbol.Flags = KGPUSymbolRecord::SystemValue;
      continue;
    }
    const bool IsOutput = Type->Text.contains("out");
    if (!check(O.Span, Messages::UselessBuiltin, IsOutput ? "OUTPUT" : "INPUT",
               IsOutput ? "output" : "input"))
      return false;
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Declarations
//===----------------------------------------------------------------------===//

bool SymbolAnalyzer::analyzeSymbol() {
  Table *List = nullptr;
  if (!expectOperands(5, 8, Messages::WrongSymbolOperands) || !readName() ||
      !readArraySize() || !readSymbolRegister() || !readDataType() ||
      !findTable(List))
    return false;
  // Success without a table: a constant was recorded instead, or the shader mode has no place for
  // the symbol. Its name length and modes are then not checked.
  if (!List)
    return true;
  // Modes start at operand 5, after the name, array size, register, data type and symbol type.
  if (!checkNameLength() || !readModes(5, /*AcceptsBuiltin=*/false))
    return false;
  List->push_back(Symbol);
  return true;
}

bool SymbolAnalyzer::analyzeStreamOutput() {
  // Modes start one operand earlier than for a symbol, as there is no symbol type. The shader mode
  // isn't consulted.
  if (!expectOperands(4, 7, Messages::WrongStreamOperands) || !readName() ||
      !checkNameLength() || !readStream() || !readStreamRegister() ||
      !readDataType() || !readModes(4, /*AcceptsBuiltin=*/true))
    return false;
  Records.Outputs.push_back(Symbol);
  return true;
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
