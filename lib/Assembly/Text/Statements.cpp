//===- Statements.cpp - Parse labels and statements in assembly -----------===//
//
// Whitespace and comments are allowed between statements, after each prefix,
// around operands, and before the modifiers of a statement without prefixes.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Text/Parser.h"
#include "llvm/ADT/StringSwitch.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

//===----------------------------------------------------------------------===//
// Cursor
//===----------------------------------------------------------------------===//

TextSpan Parser::take(size_t Length) {
  const TextSpan Span{uint32_t(Position), uint32_t(Length)};
  Position += Length;
  return Span;
}

bool Parser::accept(char Expected) {
  if (atEnd())
    return false;
  return Text[Position++] == Expected;
}

StringRef Parser::takeWord() {
  const StringRef Word = rest().take_while(isWordCharacter);
  Position += Word.size();
  return Word;
}

/// Skips whitespace and comments. Block comments nest.
bool Parser::skipBlanks() {
  SmallVector<TextSpan, 2> Open;
  while (!atEnd()) {
    if (rest().startswith("/*")) {
      Open.push_back(take(2));
    } else if (!Open.empty()) {
      if (rest().startswith("*/")) {
        Open.pop_back();
        ++Position;
      }
      ++Position;
    } else if (rest().startswith("//")) {
      Position = std::min(Text.find('\n', Position), Text.size());
    } else if (isSpace(Text[Position])) {
      ++Position;
    } else {
      break;
    }
  }
  return Open.empty() || fail(Open.back(), Messages::OpenComment);
}

//===----------------------------------------------------------------------===//
// Names
//===----------------------------------------------------------------------===//

static Optional<Descriptor> findDescriptor(StringRef Word) {
  return StringSwitch<Optional<Descriptor>>(Word)
      .CaseLower("s", Descriptor::Sampler)
      .CaseLower("t", Descriptor::Texture)
      .CaseLower("u", Descriptor::Resource)
      .CaseLower("wt", Descriptor::Weight)
      .Default(None);
}

static Optional<NamedFloat> findNamedFloat(StringRef Word) {
  return StringSwitch<Optional<NamedFloat>>(Word)
      .CaseLower("e", NamedFloat::E)
      .CaseLower("pi", NamedFloat::Pi)
      .CaseLower("inf", NamedFloat::Inf)
      .CaseLower("nan", NamedFloat::NaN)
      .Default(None);
}

bool Parser::readName(GenericIdentifier &Name) {
  using I = GenericIdentifier;
  if (atEnd() || !(isAlpha(Text[Position]) || Text[Position] == '_'))
    return false;
  StringRef Word = rest().take_while(isWordCharacter), Number;
  size_t Length = Word.size();
  if (Word == "h") {
    Name.Type = I::HalfMarker;
  } else if (auto Type = findRegister(Word, Number)) {
    Name.Type = Number.empty() ? I::RegisterType : I::IsRegister;
    Name.Register.Type = *Type;
    Name.Register.Name = Word;
    if (!Number.empty() && Number.getAsInteger(10, Name.Register.Index))
      Name.Type = I::Plain; // The number doesn't fit into 32 bits.
  } else if (auto Operation = findMnemonic(rest(), Length)) {
    Name.Type = I::IsMnemonic;
    Name.Operation = *Operation;
  } else if ((Name.Keyword = findKeyword(Word))) {
    Name.Type = I::IsKeyword;
  } else if (Word.equals_insensitive("pc_offset") ||
             Word.equals_insensitive("shpe_offset")) {
    Name.Type = I::KeywordArgName;
  } else if (auto Kind = findDescriptor(Word)) {
    Name.Type = I::IsDescriptor;
    Name.Kind = *Kind;
  } else if (auto Float = findNamedFloat(Word)) {
    Name.Type = I::Number;
    Name.Float = *Float;
  }
  Name.Name = rest().take_front(Length);
  Name.Span = take(Length);
  return true;
}

//===----------------------------------------------------------------------===//
// Statements
//===----------------------------------------------------------------------===//

Optional<DiagnosticValue>
llvm::KGPU::Asm::parse(StringRef Text, std::vector<AsmEntry> &Entries) {
  Parser P(Text);
  P.parse(Entries);
  return std::move(P.Error);
}

bool Parser::parse(std::vector<AsmEntry> &Entries) {
  Entries.reserve(Text.count(';') + 1);
  while (skipBlanks() && !atEnd())
    if (!parseEntry(Entries))
      return false;
  return !Error;
}

bool Parser::parseEntry(std::vector<AsmEntry> &Entries) {
  if (startsWith('(')) {
    AsmInstruction &I = std::get<AsmInstruction>(Entries.emplace_back());
    return parsePrefixes(I) && parseMnemonic(I) && parseAfterMnemonic(I);
  }
  GenericIdentifier Name;
  if (!readName(Name))
    return fail(here(), Messages::NoStatement);
  if (Name.Type == GenericIdentifier::IsMnemonic) {
    AsmInstruction &I = std::get<AsmInstruction>(Entries.emplace_back());
    I.Operation = {Name.Operation, Name.Span};
    return skipBlanks() && parseAfterMnemonic(I);
  }
  AsmLabel Label;
  if (!skipBlanks() || !parseLabel(Name, Label))
    return false;
  Entries.emplace_back(Label);
  return true;
}

bool Parser::parseLabel(const GenericIdentifier &Name, AsmLabel &Label) {
  const bool IsFree = Name.Type == GenericIdentifier::Plain ||
                      Name.Type == GenericIdentifier::IsKeyword;
  if (startsWith(':') && !IsFree)
    return fail(Name.Span, Messages::ReservedName, Name.Name);
  if (!accept(':'))
    return fail(Name.Span, Messages::UnknownStatement, Name.Name);
  Label.Name = {Name.Name, Name.Span};
  return true;
}

bool Parser::parsePrefixes(AsmInstruction &I) {
  while (startsWith('(')) {
    TextSpan Span = take(1);
    const TextSpan Start = here();
    const auto Name = findPrefix(takeWord());
    if (!Name)
      return fail(Start, Messages::NoPrefix);
    const TextSpan End = here();
    if (!accept(')'))
      return fail(End, Messages::OpenPrefix);
    Span.extend(End);
    I.Prefixes.push_back({*Name, Span});
    if (!skipBlanks())
      return false;
  }
  return true;
}

bool Parser::parseMnemonic(AsmInstruction &I) {
  GenericIdentifier Name;
  if (!readName(Name))
    return fail(I.Prefixes.back().Span, Messages::NoMnemonic);
  if (Name.Type != GenericIdentifier::IsMnemonic)
    return fail(Name.Span, Messages::UnknownMnemonic, Name.Name);
  I.Operation = {Name.Operation, Name.Span};
  return true;
}

bool Parser::parseAfterMnemonic(AsmInstruction &I) {
  if (!parseModifiers(I) || !skipBlanks() || !parseOperands(I))
    return false;
  const TextSpan End = here();
  if (!skipBlanks())
    return false;
  return accept(';') || fail(End, Messages::NoSemicolon);
}

bool Parser::parseModifiers(AsmInstruction &I) {
  while (startsWith('.')) {
    ++Position;
    Modifier M;
    const StringRef Word = rest().take_while(isWordCharacter);
    const auto Name = findModifier(Word);
    const StringRef Digits = Word.drop_front(Word.rtrim("0123456789").size());
    // Words like "f32" get a number, too, which isn't used.
    if (!Name || (!Digits.empty() && Digits.getAsInteger(10, M.Number)))
      return fail(here(), Messages::NoModifier);
    M.Name = *Name;
    M.Span = take(Word.size());
    I.Modifiers.push_back(M);
  }
  return true;
}

bool Parser::parseOperands(AsmInstruction &I) {
  if (atEnd() || startsWith(';'))
    return true;
  while (true) {
    if (!parseOperand(I.Operands.emplace_back(), /*IsArgument=*/false) ||
        !skipBlanks())
      return false;
    if (!startsWith(','))
      return true;
    ++Position;
    if (!skipBlanks())
      return false;
  }
}

TextSpan AsmInstruction::span() const {
  TextSpan Span = Operation.Span;
  if (!Prefixes.empty())
    Span.extend(Prefixes.front().Span);
  if (!Operands.empty())
    Span.extend(Operands.back().Span);
  else if (!Modifiers.empty())
    Span.extend(Modifiers.back().Span);
  return Span;
}
