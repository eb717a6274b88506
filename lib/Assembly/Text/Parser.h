//===- Parser.h - Parser of assembly text -----------------------*- C++ -*-===//
//
// A recursive-descent parser without a separate lexer. The parse functions
// return false after an error, which ends the parser.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ASSEMBLY_TEXT_PARSER_H
#define KCLC_ASSEMBLY_TEXT_PARSER_H

#include "Assembly/Text/Syntax.h"

namespace llvm {
namespace KGPU {
namespace Asm {

/// A name with its classification.
struct GenericIdentifier {
  enum IdentType {
    Plain,
    IsKeyword,
    KeywordArgName,
    IsMnemonic,
    RegisterType,
    IsRegister,
    IsDescriptor,
    Number,
    HalfMarker ///< The "h" of h(1.5).
  };
  IdentType Type = Plain;
  StringRef Name;
  TextSpan Span;
  const KeywordAttrs *Keyword = nullptr;
  Mnemonic Operation = 0;
  AsmRegister Register;
  Descriptor Kind = Descriptor::Sampler;
  NamedFloat Float = NamedFloat::E;
};

class Parser {
public:
  explicit Parser(StringRef Text) : Text(Text) {}

  bool parse(std::vector<AsmEntry> &Entries);
  Optional<DiagnosticValue> Error;

private:
  // Cursor.
  bool atEnd() const { return Position == Text.size(); }
  bool startsWith(char C) const { return !atEnd() && Text[Position] == C; }
  StringRef rest() const { return Text.drop_front(Position); }
  StringRef takeWord();
  /// Consumes \p Length characters and returns their span.
  TextSpan take(size_t Length);
  TextSpan here() const { return {uint32_t(Position), 1}; }
  /// Consumes the next character even if it isn't \p Expected, and returns
  /// whether it is.
  bool accept(char Expected);
  bool skipBlanks();

  template <class... Ts>
  bool fail(TextSpan Span, const Message &M, const Ts &...Arguments) {
    Error = makeDiagnostic(Span, DiagnosticType::Error, M, "",
                           {toText(Arguments)...});
    return false;
  }

  // Statements.
  bool readName(GenericIdentifier &Name);
  bool parseEntry(std::vector<AsmEntry> &Entries);
  bool parseLabel(const GenericIdentifier &Name, AsmLabel &Label);
  bool parsePrefixes(AsmInstruction &I);
  bool parseMnemonic(AsmInstruction &I);
  bool parseModifiers(AsmInstruction &I);
  bool parseOperands(AsmInstruction &I);
  bool parseAfterMnemonic(AsmInstruction &I);

  // Operands.
  bool parseOperand(Operand &O, bool IsArgument);
  bool parseOperandModifiers(Operand &O, bool &IsComplete);
  bool parseParenthesis(Operand &O, TextSpan Open, bool &IsNumber);
  bool parseNamedOperand(Operand &O, bool IsArgument);
  bool parseNamed(Operand &O, const GenericIdentifier &Name);
  bool parseRegisterOperand(Operand &O, const GenericIdentifier &Name);
  bool parseRegisterFile(Operand &O, const GenericIdentifier &Name);
  bool parseDescriptor(Operand &O, const GenericIdentifier &Name);
  bool parseHalfNumber(Operand &O);
  bool parseArgument(Operand &O, const GenericIdentifier &Name);
  bool parseLiteral(Literal &L, TextSpan &Span);
  bool parseBareNumber(Operand &O);
  bool parseString(Operand &O);
  bool readCharacters(String &S, unsigned NumQuotes);
  bool parseLiteralSets(Operand &O);
  bool parseLiteralSet(Token<std::vector<Token<Literal>>> &Set);

  // Registers and addresses.
  bool parseRegister(Token<AsmRegister> &R);
  bool parseComponent(Optional<Token<unsigned>> &Component);
  bool parseSwizzle(Token<StringRef> &Swizzle);
  bool parseInteger(Token<int64_t> &Number, bool Signed);
  bool parseOffset(Optional<Token<int64_t>> &Offset);
  bool parseBuffer(Operand &O);
  bool parseRelative(Operand &O, AsmRegisterType Type);
  bool parseMemory(Operand &O, Optional<AsmRegisterType> Type);
  bool parseIndex(MemoryAccess &M, TextSpan &Last);
  bool parseShiftedIndex(MemoryAccess &M, TextSpan &Last);

  const StringRef Text;
  size_t Position = 0;
};

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_TEXT_PARSER_H
