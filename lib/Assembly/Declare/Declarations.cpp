//===- Declarations.cpp - Check simple declarations -----------------------===//
//
// Also handles instructions that the text gives as a hexadecimal word.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Declare/DeclarationAnalyzer.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

namespace {
// Checks declarations that take one operand or none, and instructions given as a raw word. Each
// entry point generated at the end builds a temporary analyzer and runs one step on it. For
// declarations with an operand that step is analyze(), which makes sure that there is one operand
// and hands it to a check chosen by member pointer. The checks mostly end in declare() with the
// number to keep, or in fail() with the operand's span.
class SimpleAnalyzer : DeclarationAnalyzer {
public:
  using DeclarationAnalyzer::DeclarationAnalyzer;

  // The count is tested first because Operands[0] is read right after it.
  bool analyze(bool (SimpleAnalyzer::*Check)(const Operand &O)) {
    return expectOneOperand() && (this->*Check)(S.Operands[0]);
  }
  bool declareNothing();
  bool analyzeWord();

  bool checkNumber(const Operand &O);
  bool checkLabelOrNumber(const Operand &O);
  bool checkNameOrNumber(const Operand &O);
  bool checkArchitecture(const Operand &O);
  bool checkShaderMode(const Operand &O);
  bool checkAddressWidth(const Operand &O);
  bool checkAttributeUnit(const Operand &O);
  bool checkConstantMode(const Operand &O);
};
} // namespace

bool SimpleAnalyzer::declareNothing() {
  if (!expectPlain())
    return false;
  if (!S.Operands.empty())
    return fail(S.Operands[0].Span, Messages::DeclarationWithOperands);
  // This message is due even for a well-formed declaration, so the result of check() alone decides
  // whether it passes.
  return check(S.Operation.Span, Messages::UselessDeclaration);
}

bool SimpleAnalyzer::analyzeWord() {
  // Set before the first check, so the instruction has its operation even if a check fails.
  I.Operation = &Op;
  if (!A.Options.AllowRawInstructions)
    return fail(S.span(), Messages::NoRawInstructions);
  if (!expectOperands(1, 1, Messages::NotOneNumber) || !expectNoFlagsAt(0))
    return false;
  const Operand &O = S.Operands[0];
  const auto *L = O.as<Literal>();
  // Decimal and floating-point literals fail here, and so does a hexadecimal one marked as half.
  if (!L || L->Type != Literal::Hexadecimal || L->Half)
    return fail(O.Span, Messages::NoEncoding);
  Word = L->Value;
  return true;
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

bool SimpleAnalyzer::checkNumber(const Operand &O) {
  // The literal is dereferenced without a null test, which relies on isNumber() holding for
  // literals only.
  return isNumber(O) ? declare(O.as<Literal>()->Value)
                     : fail(O.Span, Messages::WrongDeclaration,
                            "a 32-bit unsigned integer");
}

bool SimpleAnalyzer::checkLabelOrNumber(const Operand &O) {
  if (const auto *Label = O.as<Identifier>()) {
    // The use is recorded with its span. The 0 declared below is a filler, because a label that
    // isn't empty replaces the value.
    A.References.push_back({Label->Name, O.Span});
    return declare(0, Label->Name);
  }
  return isNumber(O) ? declare(O.as<Literal>()->Value)
                     : fail(O.Span, Messages::WrongDeclaration,
                            "a 32-bit unsigned integer or label");
}

bool SimpleAnalyzer::checkNameOrNumber(const Operand &O) {
  const auto *Name = O.as<Identifier>();
  // In contrast to checkLabelOrNumber(), the name isn't added to A.References.
  return Name ? declare(0, Name->Name) : checkNumber(O);
}

bool SimpleAnalyzer::checkArchitecture(const Operand &O) {
  const std::string Supported = getArchitectureName(Mk4) + ", " +
                                getArchitectureName(Mk5) + ", " +
                                getArchitectureName(Mk6);
  const KeywordAttrs *Name = getKeyword(O, KeywordKind::ArchitectureName);
  if (!Name)
    return fail(O.Span, Messages::NoArchitecture, Supported);
  // An architecture set in the options wins: the keyword must still be a known one, but it doesn't
  // change the generation.
  if (A.Options.Architecture)
    return true;
  A.Generation = Name->Value;
  // The comparison relies on older generations having smaller values than Mk4.
  return A.Generation >= Mk4 ||
         fail(O.Span, Messages::OldArchitecture,
              getArchitectureName(A.Generation), Supported);
}

bool SimpleAnalyzer::checkShaderMode(const Operand &O) {
  const KeywordAttrs *Name = getKeyword(O, KeywordKind::ShaderMode);
  if (!Name)
    return fail(O.Span, Messages::WrongDeclaration, "a shader mode");
  return declare(Name->Value);
}

bool SimpleAnalyzer::checkAddressWidth(const Operand &O) {
  const Optional<uint64_t> Width = getDecimal(O);
  // An empty Width differs from both numbers, so it fails here and can be dereferenced below.
  if (Width != uint64_t(32) && Width != uint64_t(64))
    return fail(O.Span, Messages::WrongDeclaration, "32 or 64");
  // A second declaration can't make them narrow again.
  A.HasWideAddresses |= *Width == 64;
  // After 64, a later 32 declares 64 again.
  return declare(A.HasWideAddresses ? 64 : 32);
}

bool SimpleAnalyzer::checkAttributeUnit(const Operand &O) {
  const KeywordAttrs *Unit = getKeyword(O, KeywordKind::None);
  if (!Unit)
    return fail(O.Span, Messages::WrongDeclaration,
                "'byte' or 'pixel' keyword");
  // For "byte" nothing is declared, so the number keeps the state it had. The other keyword
  // declares its encoding.
  return Unit->Text == "byte" || declare(Unit->Value);
}

bool SimpleAnalyzer::checkConstantMode(const Operand &O) {
  const Optional<uint64_t> Mode = getDecimal(O);
  // Mode is tested before it is read; 3 still passes and 4 fails.
  return Mode && *Mode <= 3
             ? declare(*Mode)
             : fail(O.Span, Messages::WrongDeclaration, "0, 1, 2, or 3");
}

// STEP is pasted behind the dot, so it has to bring its own parentheses and arguments.
#define ANALYSIS(NAME, STEP)                                                   \
  bool llvm::KGPU::Asm::NAME(AsmAnalyzer &A, const AsmInstruction &S,          \
                             ShaderInstruction &I) {                           \
    return SimpleAnalyzer(A, S, I).STEP;                                       \
  }
#define DECLARATION(NAME, CHECK) ANALYSIS(NAME, analyze(&SimpleAnalyzer::CHECK))
ANALYSIS(analyze_pseudo_instr, analyzeWord())
ANALYSIS(analyze_dcl_no_params, declareNothing())
DECLARATION(analyze_dcl_number, checkNumber)
DECLARATION(analyze_dcl_label_or_number, checkLabelOrNumber)
DECLARATION(analyze_dcl_name_or_number, checkNameOrNumber)
DECLARATION(analyze_dcl_archtype, checkArchitecture)
DECLARATION(analyze_dcl_sm, checkShaderMode)
DECLARATION(analyze_dcl_attributes_addr, checkAddressWidth)
DECLARATION(analyze_dcl_attributes_uav, checkAttributeUnit)
DECLARATION(analyze_dcl_constantrammode, checkConstantMode)
