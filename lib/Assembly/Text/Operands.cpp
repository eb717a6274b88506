//===- Operands.cpp - Parse operands in assembly --------------------------===//

#include "Assembly/Text/Parser.h"
#include "llvm/ADT/APFloat.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

// Parses one operand: modifiers first, then a form that the first character selects. Digits and
// signs lead to parseLiteral, letters and underscores through parseNamedOperand to registers,
// descriptors, identifiers and keyword arguments, and the remaining forms have a character of
// their own. Each parser stores its result in the operand, extends the span where needed and
// leaves Position behind what it read. A return value of false ends the parse at once, so the
// operand may then be half filled and must not be used.
bool Parser::parseOperand(Operand &O, bool IsArgument) {
  if (atEnd())
    return fail(here(), Messages::NoOperand);
  bool IsComplete = false;
  // IsComplete serves both ways out: it is false after an error and true if the operand has been
  // read already.
  if (!parseOperandModifiers(O, IsComplete) || IsComplete)
    return IsComplete;
  // The operand's span starts after the modifiers, which keep spans of their own.
  O.Span = here();
  const char First = Text[Position];
  // A sign always starts a literal here, so "-inf" is found by parseLiteral, while "inf" without a
  // sign arrives as a name.
  if (isDigit(First) || First == '+' || First == '-')
    return parseLiteral(O.Value.emplace<Literal>(), O.Span);
  if (isAlpha(First) || First == '_')
    return parseNamedOperand(O, IsArgument);
  switch (First) {
  case '"':
    return parseString(O);
  case '#':
    return parseBareNumber(O);
  case '[':
    return parseMemory(O, None);
  case '{':
    return parseLiteralSets(O);
  default:
    return fail(here(), Messages::UnknownOperandCharacter, First);
  }
}

/// Parses the modifiers before an operand. Sets \p IsComplete if one of the
/// parentheses contained a number, which is the operand itself.
bool Parser::parseOperandModifiers(Operand &O, bool &IsComplete) {
  // Modifiers may be repeated and come in any order; the first other character ends the loop.
  while (startsWith('!') || startsWith('(')) {
    TextSpan Last = here();
    if (accept('!')) {
      O.Modifiers.push_back({OperandModifier::Invert, Last});
    } else {
      if (!parseParenthesis(O, Last, IsComplete) || IsComplete)
        return IsComplete;
      // Widens the span from the opening parenthesis to all that was read: opened at 10 with
      // Position at 15, it gets length 5.
      Last.Length = Position - Last.Offset;
    }
    if (!skipBlanks())
      return false;
    // A modifier cannot stand alone, so the end of the text is an error here.
    if (atEnd())
      return fail(Last, Messages::NoOperandAfterModifier);
  }
  return true;
}

bool Parser::parseParenthesis(Operand &O, TextSpan Open, bool &IsNumber) {
  size_t Length;
  if (auto Name = findOperandModifier(rest(), Length)) {
    // Only a mask carries components; the other modifiers store 0.
    const unsigned Components = *Name == OperandModifier::Mask
                                    ? getComponents(rest().take_front(Length))
                                    : 0;
    O.Modifiers.push_back({*Name, take(Length), Components});
    const TextSpan End = here();
    return accept(')') || fail(End, Messages::OpenOperandModifier);
  }
  const TextSpan Start = here();
  if (!parseLiteral(O.Value.emplace<Literal>(), O.Span))
    return fail(Start, Messages::NoNumberOrModifier);
  O.Span = Open;
  O.Span.extend(here());
  const TextSpan End = here();
  IsNumber = accept(')');
  return IsNumber || fail(End, Messages::OpenNumber);
}

//===----------------------------------------------------------------------===//
// Numbers
//===----------------------------------------------------------------------===//

static constexpr std::pair<StringLiteral, NamedFloat> NamedFloats[] = {
    {"1/pi", NamedFloat::OneOverPi},
    {"1/log2(e)", NamedFloat::OneOverLog2E},
    {"1/log2(10)", NamedFloat::OneOverLog2Ten},
    {"-inf", NamedFloat::NegInf},
    {"log2(e)", NamedFloat::Log2E},
    {"log2(10)", NamedFloat::Log2Ten},
    {"e", NamedFloat::E},
    {"pi", NamedFloat::Pi},
    {"inf", NamedFloat::Inf},
    {"nan", NamedFloat::NaN}};

// From may lie at the end or beyond it, which counts as no digits.
static size_t countDigits(StringRef Text, size_t From) {
  return Text.drop_front(std::min(From, Text.size()))
      .take_while(isDigit)
      .size();
}

// Keeps a number from ending inside a word: in "12ab" position 2 does not end one. The end of the
// text does.
static bool endsWord(StringRef Text, size_t Position) {
  return Position >= Text.size() || !isWordCharacter(Text[Position]);
}

/// Returns the length of a number with a fraction at the start of \p Text, or
/// 0. An exponent needs a sign.
static size_t getFloatLength(StringRef Text) {
  size_t Length = Text.startswith("-") || Text.startswith("+");
  const size_t Whole = countDigits(Text, Length);
  Length += Whole;
  // Digits are needed on both sides of the point, so "5." and ".5" have no length here.
  if (!Whole || Length == Text.size() || Text[Length] != '.')
    return 0;
  const size_t Fraction = countDigits(Text, Length + 1);
  Length += 1 + Fraction;
  if (!Fraction)
    return 0;
  // Only a complete exponent is added. "-1.50e+3" grows from 5 to 8 characters, while "1.5e+"
  // stays at 3 and is then refused because a letter follows.
  if (Length + 1 < Text.size() && toLower(Text[Length]) == 'e' &&
      (Text[Length + 1] == '+' || Text[Length + 1] == '-'))
    if (const size_t Exponent = countDigits(Text, Length + 2))
      Length += 2 + Exponent;
  return endsWord(Text, Length) ? Length : 0;
}

// Returns the bit pattern rather than the value: "1.5" gives 0x3FC00000, or 0x3E00 for a half. The
// error has to be consumed, as LLVM does not allow one to be dropped unchecked.
static uint64_t getFloatBits(StringRef Text, bool Half) {
  APFloat Number(Half ? APFloat::IEEEhalf() : APFloat::IEEEsingle());
  // Ignores overflows: such numbers become infinite.
  consumeError(
      Number.convertFromString(Text, APFloat::rmNearestTiesToEven).takeError());
  return Number.bitcastToAPInt().getZExtValue();
}

// Tries names, fractions, hexadecimal and decimal numbers in this order. L.Half must be set
// beforehand, because it selects the format of a fraction. Position only moves once the whole
// literal has been accepted.
bool Parser::parseLiteral(Literal &L, TextSpan &Span) {
  const StringRef Rest = rest();
  size_t Length = 0;
  // Names go first because "1/pi" starts like a decimal number, which would end after the 1.
  const auto *Named = find_if(NamedFloats, [&](const auto &Entry) {
    return Rest.startswith_insensitive(Entry.first);
  });
  if (Named != std::end(NamedFloats)) {
    L.Type = Literal::Named;
    // A named constant is stored as its enumerator, not as the bits of a float; Type tells the two
    // apart.
    L.Value = unsigned(Named->second);
    Length = Named->first.size();
  } else if ((Length = getFloatLength(Rest))) {
    L.Type = Literal::Float;
    L.Value = getFloatBits(Rest.take_front(Length), L.Half);
  } else if (Rest.startswith_insensitive("0x")) {
    const StringRef Digits = Rest.drop_front(2).take_while(isHexDigit);
    L.Type = Literal::Hexadecimal;
    Length = 2 + Digits.size();
    // Also refuses "0x" without digits, values too large for the field, and digits that run into
    // other letters, as in "0x1g".
    if (Digits.getAsInteger(16, L.Value) || !endsWord(Rest, Length))
      return fail(here(), Messages::NoNumber);
  } else {
    // Length counts the sign, although a plus is removed from the digits below because
    // getAsInteger does not accept it.
    Length = Rest.startswith("-") || Rest.startswith("+");
    Length += countDigits(Rest, Length);
    int64_t Number = 0;
    StringRef Digits = Rest.take_front(Length);
    Digits.consume_front("+");
    if (Digits.getAsInteger(10, Number) || !endsWord(Rest, Length))
      return fail(here(), Messages::NoNumber);
    L.Type = Literal::Decimal;
    L.Value = Number;
  }
  Span = take(Length);
  return true;
}

bool Parser::parseBareNumber(Operand &O) {
  ++Position;
  Token<int64_t> Number;
  // The number may have a sign, as in "#-4", but must follow the "#" directly.
  if (!parseInteger(Number, /*Signed=*/true))
    return fail(here(), Messages::NoSignedInteger);
  O.Value = PlainInteger{Number.Value};
  O.Span.extend(Number.Span);
  return true;
}

//===----------------------------------------------------------------------===//
// Names
//===----------------------------------------------------------------------===//

bool Parser::parseNamedOperand(Operand &O, bool IsArgument) {
  GenericIdentifier Name;
  readName(Name);
  O.Span = Name.Span;
  if (Name.Type != GenericIdentifier::KeywordArgName)
    return parseNamed(O, Name);
  // Set while the value of another argument is parsed, so arguments cannot be nested.
  if (IsArgument)
    return fail(Name.Span, Messages::NestedArgument, Name.Name);
  return parseArgument(O, Name);
}

bool Parser::parseNamed(Operand &O, const GenericIdentifier &Name) {
  switch (Name.Type) {
  case GenericIdentifier::Plain:
    // A plain name with a swizzle, such as "name.xy", stands for a register. Without the point it
    // falls through and becomes an identifier, like a keyword.
    if (startsWith('.')) {
      ++Position;
      Token<StringRef> Swizzle;
      if (!parseSwizzle(Swizzle))
        return false;
      O.Span.extend(Swizzle.Span);
      O.Value = IdentReg{Name.Name, Swizzle};
      return true;
    }
    LLVM_FALLTHROUGH;
  case GenericIdentifier::IsKeyword:
    O.Value = Identifier{Name.Name, Name.Keyword};
    return true;
  case GenericIdentifier::RegisterType:
    return parseRegisterFile(O, Name);
  case GenericIdentifier::IsRegister:
    return parseRegisterOperand(O, Name);
  case GenericIdentifier::IsDescriptor:
    return parseDescriptor(O, Name);
  // Constants spelled as a word get the same form of literal that parseLiteral makes for its named
  // floats, never half.
  case GenericIdentifier::Number:
    O.Value = Literal{false, Literal::Named, uint64_t(Name.Float)};
    return true;
  case GenericIdentifier::HalfMarker:
    return parseHalfNumber(O);
  default:
    return fail(Name.Span, Messages::UnknownOperand, Name.Name);
  }
}

bool Parser::parseArgument(Operand &O, const GenericIdentifier &Name) {
  if (!accept('='))
    return fail(Name.Span, Messages::ArgumentWithoutValue, Name.Name);
  Operand Value;
  // The value may be any operand except another argument, so this recursion is only one level
  // deep.
  if (!parseOperand(Value, /*IsArgument=*/true))
    return false;
  O.Value = KeywordArg();
  O.Span.extend(Value.Span);
  return true;
}

bool Parser::parseRegisterOperand(Operand &O, const GenericIdentifier &Name) {
  AsmRegister R = Name.Register;
  if (startsWith('.')) {
    ++Position;
    const TextSpan Start = here();
    Token<StringRef> Swizzle;
    // A lone "o" names no component: its mask is 0, which has no index. Longer swizzles may
    // contain it.
    if (!parseSwizzle(Swizzle) || Swizzle.Value.equals_insensitive("o"))
      return fail(Start, Messages::NoComponentOrSwizzle);
    O.Span.extend(Swizzle.Span);
    // One letter selects a component, more are a swizzle. The mask is turned back into an index:
    // "z" gives 4, and its logarithm is 2.
    if (Swizzle.Value.size() == 1)
      R.Component = {Log2_32(getComponents(Swizzle.Value)), Swizzle.Span};
    else
      R.Swizzle = Swizzle;
  }
  O.Value = R;
  return true;
}

bool Parser::parseRegisterFile(Operand &O, const GenericIdentifier &Name) {
  const AsmRegisterType Type = Name.Register.Type;
  // Comes before the check for the end, since parseBuffer reports a missing bracket itself.
  if (Type == AsmRegisterType::Cb)
    return parseBuffer(O);
  if (atEnd())
    return fail(here(), Messages::NoRegisterOrMemory);
  // The register file name only sets the type; the bracket after it decides between a relative
  // register and memory.
  if (startsWith('<'))
    return parseRelative(O, Type);
  if (startsWith('['))
    return parseMemory(O, Type);
  return fail(Name.Span, Messages::BareRegisterFile, Name.Name);
}

bool Parser::parseDescriptor(Operand &O, const GenericIdentifier &Name) {
  if (!accept('#'))
    return fail(Name.Span, Messages::DescriptorWithoutNumber, Name.Name);
  DescriptorToken Token{Name.Kind, {}};
  if (!parseInteger(Token.Index, /*Signed=*/false)) {
    TextSpan Span = Name.Span;
    // Includes the "#", which has been read by now, in the marked text.
    ++Span.Length;
    return fail(Span, Messages::DescriptorWithoutIndex, Name.Name);
  }
  O.Span.extend(Token.Index.Span);
  O.Value = Token;
  return true;
}

bool Parser::parseHalfNumber(Operand &O) {
  const TextSpan Open = here();
  if (!accept('('))
    return fail(Open, Messages::NoParenthesis);
  TextSpan Span;
  Literal L;
  // Has to be set before parseLiteral, which otherwise rounds a fraction to single precision.
  L.Half = true;
  if (!parseLiteral(L, Span))
    return false;
  O.Value = L;
  // Taken before accept, so that both the span and a possible error refer to the closing
  // parenthesis.
  const TextSpan End = here();
  O.Span.extend(End);
  return accept(')') || fail(End, Messages::OpenNumber);
}

//===----------------------------------------------------------------------===//
// Strings and tables
//===----------------------------------------------------------------------===//

/// Parses a string between single or triple quotes.
bool Parser::parseString(Operand &O) {
  String S;
  S.Open = take(1);
  if (atEnd())
    return fail(here(), Messages::NoString);
  unsigned NumQuotes = 1;
  // A second quote means either an empty string or, with a third one, the start of a triple-quoted
  // string.
  if (startsWith('"')) {
    ++Position;
    if (!startsWith('"')) {
      // The span covers both quotes here. Otherwise it stays on the opening quotes, and the
      // contents are not added to it.
      O.Span.Length = 2;
      O.Value = std::move(S);
      return true;
    }
    ++Position;
    S.Open.Length = O.Span.Length = NumQuotes = 3;
  }
  if (!readCharacters(S, NumQuotes))
    return false;
  O.Value = std::move(S);
  return true;
}

bool Parser::readCharacters(String &S, unsigned NumQuotes) {
  // The two tables run in parallel: "n" is at index 4 in the first and the line break at index 4
  // in the second. A new escape needs an entry at the same place in both.
  static constexpr StringLiteral Escapes = "\\abfnrtv",
                                 Escaped = "\\\a\b\f\n\r\t\v";
  const StringRef Close = StringRef("\"\"\"").take_front(NumQuotes);
  while (!atEnd()) {
    // Checked before a character is taken. Between triple quotes a single quote does not match and
    // becomes part of the string.
    if (rest().startswith(Close)) {
      Position += NumQuotes;
      return true;
    }
    const TextSpan Start = take(1);
    const char Character = Text[Start.Offset];
    if (Character != '\\') {
      S.Value += Character;
      continue;
    }
    if (atEnd())
      return fail(here(), Messages::OpenEscape);
    const char Next = Text[Position++];
    const size_t Escape = Escapes.find(Next);
    // The span covers the backslash and the letter after it. A quote is not in the table, so it
    // cannot be escaped.
    if (Escape == StringRef::npos)
      return fail({Start.Offset, 2}, Messages::UnknownEscape, Next);
    S.Value += Escaped[Escape];
  }
  // The text ended before the closing quotes.
  return fail(here(), Messages::OpenString);
}

bool Parser::parseLiteralSets(Operand &O) {
  ++Position;
  ICBLiteralSet Table;
  if (!skipBlanks())
    return false;
  // The sets follow each other without commas, as in "{{1, 2} {3}}", and the table may be empty.
  while (startsWith('{'))
    if (!parseLiteralSet(Table.Sets.emplace_back()) || !skipBlanks())
      return false;
  const TextSpan End = here();
  if (!accept('}'))
    return fail(End, Messages::OpenLiteralSets);
  O.Value = std::move(Table);
  return true;
}

bool Parser::parseLiteralSet(Token<std::vector<Token<Literal>>> &Set) {
  Set.Span = take(1);
  if (!skipBlanks())
    return false;
  // An empty set is allowed, but after a comma another element must follow, so "{1, 2,}" is an
  // error.
  for (bool More = !atEnd() && !startsWith('}'); More;) {
    Token<Literal> &L = Set.Value.emplace_back();
    const TextSpan Start = here();
    if (!parseLiteral(L.Value, L.Span))
      return fail(Start, Messages::NoElement);
    if (!skipBlanks())
      return false;
    More = startsWith(',');
    // Steps over the comma if there is one; More counts as 1 or 0.
    Position += More;
    if (!skipBlanks())
      return false;
  }
  const TextSpan End = here();
  Set.Span.extend(End);
  return accept('}') || fail(End, Messages::OpenLiteralSet);
}
