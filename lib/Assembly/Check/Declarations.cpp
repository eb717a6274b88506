//===- Declarations.cpp - Checking statements that are no operations ------===//
//
// Most declarations describe a program to tools that store it; nothing here
// reads their values. A word can also stand in the text as it is.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/InstructionAnalyzer.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

namespace {
// Checks statements that declare something or give a raw instruction word. Each entry point at the
// end of the file builds a temporary analyzer and runs one step: declare() with a check for the
// single operand, declareNothing(), or analyzeWord(). The first two clear I.Operation, so that
// AsmAnalyzer::analyze() adds no instruction, while analyzeWord() keeps it and replaces the word.
// A few checks also change the shared AsmAnalyzer: the generation, the address width and the label
// references.
class DeclarationAnalyzer : InstructionAnalyzer {
public:
  using InstructionAnalyzer::InstructionAnalyzer;

  /// Leaves no instruction.
  bool declare(bool (DeclarationAnalyzer::*Check)(const Operand &O));
  bool declareNothing();
  bool analyzeWord();

  bool checkNumber(const Operand &O);
  bool checkLabelOrNumber(const Operand &O);
  bool checkArchitecture(const Operand &O);
  bool checkShaderMode(const Operand &O);
  bool checkAddressWidth(const Operand &O);
  bool checkAttributeUnit(const Operand &O);
  bool checkConstantMode(const Operand &O);

private:
  bool expectPlain();
  bool expectOneOperand();
};
} // namespace

/// Without prefixes and modifiers.
bool DeclarationAnalyzer::expectPlain() {
  // The first offending prefix or modifier is reported at its own position, and prefixes win over
  // modifiers.
  if (!S.Prefixes.empty())
    return fail(S.Prefixes.front().Span, Messages::RawWithFlags);
  return S.Modifiers.empty() ||
         fail(S.Modifiers.front().Span, Messages::AnyModifier);
}

bool DeclarationAnalyzer::expectOneOperand() {
  // The callers index S.Operands[0] right after this, so the count has to be settled here.
  return expectPlain() &&
         (S.Operands.size() == 1 ||
          fail(S.span(), Messages::NotOneNumber, S.Operands.size()));
}

bool DeclarationAnalyzer::declare(
    bool (DeclarationAnalyzer::*Check)(const Operand &O)) {
  // Op was bound to the operation in the constructor, so diagnostics can still name it after the
  // pointer is cleared.
  I.Operation = nullptr;
  return expectOneOperand() &&
         expectNoFlags(S.Operands[0], Messages::DeclarationWithFlags) &&
         (this->*Check)(S.Operands[0]);
}

bool DeclarationAnalyzer::declareNothing() {
  I.Operation = nullptr;
  if (!expectPlain())
    return false;
  if (!S.Operands.empty())
    return fail(S.Operands[0].Span, Messages::DeclarationWithOperands);
  // Even if the options turn this into a warning, the cleared operation keeps the statement out of
  // the instruction list.
  return check(S.Operation.Span, Messages::UselessDeclaration);
}

bool DeclarationAnalyzer::analyzeWord() {
  // Raw words are refused before their operand is looked at, unless the options allow them.
  if (!A.Options.AllowRawInstructions)
    return fail(S.span(), Messages::NoRawInstructions);
  if (!expectOneOperand())
    return false;
  const Operand &O = S.Operands[0];
  if (!expectNoFlags(O, Messages::OperandWithFlags, 0))
    return false;
  const auto *L = O.as<Literal>();
  // The literal must be written in hexadecimal and must not be a half one; a decimal number is
  // refused even if its value would fit.
  if (!L || L->Type != Literal::Hexadecimal || L->Half)
    return fail(O.Span, Messages::NoEncoding);
  // Word refers to I.Word, so this overwrites the bits that analyzeAs() took from the operation
  // table.
  Word = L->Value;
  return true;
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

static bool isNumber(const Operand &O) {
  const auto *L = O.as<Literal>();
  // Accepts values up to 4294967295; 4294967296 needs a 33rd bit and fails.
  return L && L->isInteger() && !L->Half && isUInt<32>(L->Value);
}

/// The number of a decimal literal, which must not be a half one.
static Optional<uint64_t> getDecimal(const Operand &O) {
  const auto *L = O.as<Literal>();
  if (!L || L->Type != Literal::Decimal || L->Half)
    return None;
  return L->Value;
}

static const KeywordAttrs *getKeyword(const Operand &O, KeywordKind Kind) {
  const auto *Name = O.as<Identifier>();
  // An identifier that is no keyword has a null Keyword. It is rejected before the kind is
  // compared, whatever Kind is asked for.
  return Name && Name->Keyword && Name->Keyword->Kind == Kind ? Name->Keyword
                                                              : nullptr;
}

bool DeclarationAnalyzer::checkNumber(const Operand &O) {
  return isNumber(O) ||
         fail(O.Span, Messages::WrongDeclaration, "a 32-bit unsigned integer");
}

bool DeclarationAnalyzer::checkLabelOrNumber(const Operand &O) {
  if (const auto *Label = O.as<Identifier>()) {
    // The label may be defined further down, so it is only noted here. checkUndefinedLabels()
    // looks it up after the last statement and uses this span for the error.
    A.References.push_back({Label->Name, O.Span});
    return true;
  }
  return isNumber(O) || fail(O.Span, Messages::WrongDeclaration,
                             "a 32-bit unsigned integer or label");
}

bool DeclarationAnalyzer::checkArchitecture(const Operand &O) {
  // Both errors below list these names.
  const std::string Supported = getArchitectureName(Mk4) + ", " +
                                getArchitectureName(Mk5) + ", " +
                                getArchitectureName(Mk6);
  const KeywordAttrs *Name = getKeyword(O, KeywordKind::ArchitectureName);
  if (!Name)
    return fail(O.Span, Messages::NoArchitecture, Supported);
  // A generation from the options wins over the text. The declaration must still name a known
  // architecture, but it changes nothing.
  if (A.Options.Architecture)
    return true;
  // Affects only the statements that follow. Those before it were checked for the default that the
  // AsmAnalyzer constructor chose.
  A.Generation = Name->Value;
  return A.Generation >= Mk4 ||
         fail(O.Span, Messages::OldArchitecture,
              getArchitectureName(A.Generation), Supported);
}

bool DeclarationAnalyzer::checkShaderMode(const Operand &O) {
  return getKeyword(O, KeywordKind::ShaderMode) ||
         fail(O.Span, Messages::WrongDeclaration, "a shader mode");
}

bool DeclarationAnalyzer::checkAddressWidth(const Operand &O) {
  const Optional<uint64_t> Width = getDecimal(O);
  // An Optional without a value never equals a number, so anything but a plain decimal literal
  // falls through to the error.
  if (Width == uint64_t(64))
    A.HasWideAddresses = true;
  return Width == uint64_t(32) || Width == uint64_t(64) ||
         fail(O.Span, Messages::WrongDeclaration, "32 or 64");
}

bool DeclarationAnalyzer::checkAttributeUnit(const Operand &O) {
  // Any keyword of kind None passes; an ordinary identifier doesn't, because it has no keyword
  // entry.
  return getKeyword(O, KeywordKind::None) ||
         fail(O.Span, Messages::WrongDeclaration, "'byte' or 'pixel' keyword");
}

bool DeclarationAnalyzer::checkConstantMode(const Operand &O) {
  const Optional<uint64_t> Mode = getDecimal(O);
  // The test for a value has to come first, since None must not be dereferenced.
  return (Mode && *Mode <= 3) ||
         fail(O.Span, Messages::WrongDeclaration, "0, 1, 2, or 3");
}

// Defines a function with the signature that the operation table calls. The analyzer is
// constructed while I.Operation is still set, and STEP is pasted as a member call on it.
#define ANALYSIS(NAME, STEP)                                                   \
  bool llvm::KGPU::Asm::NAME(AsmAnalyzer &A, const AsmInstruction &S,          \
                             ShaderInstruction &I) {                           \
    return DeclarationAnalyzer(A, S, I).STEP;                                  \
  }
// Passes the operand check to declare() as a member pointer, so the common tests for prefixes,
// modifiers and flags run first.
#define DECLARATION(NAME, CHECK)                                               \
  ANALYSIS(NAME, declare(&DeclarationAnalyzer::CHECK))
ANALYSIS(analyze_pseudo_instr, analyzeWord())
ANALYSIS(analyze_dcl_no_params, declareNothing())
DECLARATION(analyze_dcl_number, checkNumber)
DECLARATION(analyze_dcl_label_or_number, checkLabelOrNumber)
DECLARATION(analyze_dcl_archtype, checkArchitecture)
DECLARATION(analyze_dcl_sm, checkShaderMode)
DECLARATION(analyze_dcl_attributes_addr, checkAddressWidth)
DECLARATION(analyze_dcl_attributes_uav, checkAttributeUnit)
DECLARATION(analyze_dcl_constantrammode, checkConstantMode)
