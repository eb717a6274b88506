//===- AddressSyntax.cpp - Parse registers and addresses in assembly ------===//

#include "Assembly/Text/Parser.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

// Parses registers, swizzles, relative registers, memory addresses and constant buffer accesses by
// moving Position through Text. The parsers return false to stop the whole chain, and true for an
// optional part that is absent. parseInteger leaves the error to its caller, which knows what was
// expected. parseMemory reads the base and hands what follows to parseOffset or parseIndex, which
// may go on to parseShiftedIndex. Spans grow with each part, so that they cover the whole
// construct.
unsigned llvm::KGPU::Asm::getComponents(StringRef Swizzle) {
  unsigned Bits = 0;
  // The bits are x = 1, y = 2, z = 4 and w = 8, so "xoz" gives 5 and a repeated letter changes
  // nothing. The text must hold no letters but these and "o", since the result of find is used as
  // a shift.
  for (char Letter : Swizzle)
    if (toLower(Letter) != 'o')
      Bits |= 1 << StringRef("xyzw").find(toLower(Letter));
  return Bits;
}

bool Parser::parseRegister(Token<AsmRegister> &R) {
  const TextSpan Start = here();
  GenericIdentifier Name;
  if (!readName(Name))
    return fail(Start, Messages::NoRegister);
  if (Name.Type != GenericIdentifier::IsRegister)
    return fail(Name.Span, Messages::UnknownRegister, Name.Name);
  R = {Name.Register, Name.Span};
  if (!parseComponent(R.Value.Component))
    return false;
  // Errors about this register should mark its component too.
  if (R.Value.Component)
    R.Span.extend(R.Value.Component->Span);
  return true;
}

bool Parser::parseComponent(Optional<Token<unsigned>> &Component) {
  if (!startsWith('.'))
    return true;
  ++Position;
  if (atEnd())
    return fail(here(), Messages::NoComponent);
  // The letter is consumed before it is checked, so the error can mark exactly this character.
  const TextSpan Span = take(1);
  const char Letter = Text[Span.Offset];
  const size_t Number = StringRef("xyzw").find(toLower(Letter));
  // A line break is spelled out to keep the message on one line.
  if (Number == StringRef::npos)
    return fail(Span, Messages::UnknownComponentLetter,
                Letter == '\n' ? std::string("\\n") : std::string(1, Letter));
  // This is an index from 0 to 3, not a bit as in getComponents: "w" gives 3 here and 8 there.
  Component = {unsigned(Number), Span};
  return true;
}

bool Parser::parseSwizzle(Token<StringRef> &Swizzle) {
  // The whole word is checked before any of it is taken, so "xyzwx" and "x1" fail instead of
  // leaving a rest behind.
  const StringRef Word = rest().take_while(isWordCharacter);
  if (Word.empty() || Word.size() > 4 ||
      Word.find_first_not_of("xyzwoXYZWO") != StringRef::npos)
    return fail(here(), Messages::NoSwizzle);
  Swizzle = {Word, take(Word.size())};
  return true;
}

/// Parses digits, after an optional sign if \p Signed. Reports no error.
bool Parser::parseInteger(Token<int64_t> &Number, bool Signed) {
  const size_t Sign = Signed && (startsWith('-') || startsWith('+'));
  const size_t Digits = rest().drop_front(Sign).take_while(isDigit).size();
  StringRef Word = rest().take_front(Sign + Digits);
  // getAsInteger accepts a minus but no plus. The span below still counts the sign.
  Word.consume_front("+");
  // getAsInteger returns true on failure, which includes numbers too large for 64 bits. Nothing
  // has been consumed then.
  if (!Digits || Word.getAsInteger(10, Number.Value))
    return false;
  Number.Span = take(Sign + Digits);
  return true;
}

/// Parses an optional "+ 4" or "- 4".
bool Parser::parseOffset(Optional<Token<int64_t>> &Offset) {
  if (!startsWith('+') && !startsWith('-'))
    return true;
  const bool IsNegative = startsWith('-');
  const TextSpan Sign = take(1);
  Token<int64_t> Number;
  if (!skipBlanks())
    return false;
  // Blanks may follow the sign, so it is taken separately and applied afterwards: "- 4" becomes -4
  // with a span of three characters.
  if (!parseInteger(Number, /*Signed=*/false))
    return fail(Sign, Messages::NoOffset, IsNegative ? '-' : '+');
  if (IsNegative)
    Number.Value = -Number.Value;
  Number.Span.extend(Sign);
  Offset = Number;
  return true;
}

/// Parses the rest of a constant buffer access like "cb[1]+16".
bool Parser::parseBuffer(Operand &O) {
  CBAccess Access;
  // Remembers the place before the character, where an error belongs, and skips the blanks after
  // it so that the next part can start at once.
  auto Expect = [&](char C, const Message &M) {
    const TextSpan Start = here();
    return accept(C) ? skipBlanks() : fail(Start, M);
  };
  if (!Expect('[', Messages::BufferWithoutOpening))
    return false;
  if (!parseInteger(Access.Index, /*Signed=*/false))
    return fail(here(), Messages::BufferWithoutIndex);
  if (!skipBlanks() || !Expect(']', Messages::BufferWithoutClosing) ||
      !Expect('+', Messages::BufferWithoutPlus))
    return false;
  if (!parseInteger(Access.Offset, /*Signed=*/false))
    return fail(here(), Messages::BufferWithoutOffset);
  O.Span.extend(Access.Offset.Span);
  O.Value = Access;
  return skipBlanks();
}

/// Parses the rest of a relative register like "r<a0 + 4>".
bool Parser::parseRelative(Operand &O, AsmRegisterType Type) {
  AsmRelativeRegister R;
  R.Type = Type;
  const TextSpan Open = take(1);
  if (!skipBlanks())
    return false;
  // Text[Position] below must not be read at the end of the text.
  if (atEnd())
    return fail(Open, Messages::EndAfterRelative);
  // Either a register with an optional offset, as in "r<a0 + 4>", or a signed number alone, as in
  // "r<-4>".
  if (isAlpha(Text[Position])) {
    if (!parseRegister(engage(R.IndexRegister)) || !skipBlanks() ||
        !parseOffset(R.Offset))
      return false;
  } else if (!parseInteger(engage(R.Offset), /*Signed=*/true)) {
    return fail(Open, Messages::NoRelativeIndex);
  }
  if (!skipBlanks())
    return false;
  // Taken before accept moves on, so that the span reaches the ">" and an error marks the place
  // where it is missing.
  const TextSpan End = here();
  O.Span.extend(End);
  if (!accept('>'))
    return fail(End, Messages::OpenRelative);
  if (!parseComponent(R.Component))
    return false;
  if (R.Component)
    O.Span.extend(R.Component->Span);
  O.Value = R;
  return true;
}

bool Parser::parseMemory(Operand &O, Optional<AsmRegisterType> Type) {
  MemoryAccess M;
  M.Type = Type;
  const TextSpan Open = take(1);
  if (!skipBlanks())
    return false;
  if (atEnd())
    return fail(Open, Messages::EndAfterMemory);
  // The part read last, which is marked if the closing bracket is missing.
  TextSpan Last;
  // Without a base register the address is a single number, which may have a sign.
  if (!isAlpha(Text[Position])) {
    if (!parseInteger(engage(M.Offset), /*Signed=*/true))
      return fail(Open, Messages::NoAddress);
  } else {
    if (!parseRegister(engage(M.Base)) || !skipBlanks())
      return false;
    Last = M.Base->Span;
    if (atEnd())
      return fail(Last, Messages::EndAfterBase);
    // After "-" only a number can follow. Anything else goes to parseIndex, which accepts a
    // missing "+" and so lets "[r1]" through.
    if (startsWith('-') ? !parseOffset(M.Offset) : !parseIndex(M, Last))
      return false;
  }
  if (M.Offset)
    Last = M.Offset->Span;
  if (!skipBlanks())
    return false;
  O.Span.extend(here());
  if (!accept(']'))
    return fail(Last, Messages::OpenMemory);
  O.Value = M;
  return skipBlanks();
}

/// Parses what may follow the base register of an address after "+": an index
/// register, optionally shifted, and an offset.
bool Parser::parseIndex(MemoryAccess &M, TextSpan &Last) {
  if (!startsWith('+'))
    return true;
  const TextSpan Plus = take(1);
  if (!skipBlanks())
    return false;
  if (atEnd())
    return fail(Plus, Messages::EndAfterPlus);
  if (startsWith('('))
    return parseShiftedIndex(M, Last) && skipBlanks() && parseOffset(M.Offset);
  if (isAlpha(Text[Position])) {
    if (!parseRegister(engage(M.OffsetRegister)))
      return false;
    // Copied before the span grows, so that Last marks the register without its "+".
    Last = M.OffsetRegister->Span;
    M.OffsetRegister->Span.extend(Plus);
    return skipBlanks() && parseOffset(M.Offset);
  }
  // The number must follow the plus without a second sign, so "[r1+-4]" is refused. Nothing can be
  // added after it: "[r1+4+r2]" fails at the missing bracket.
  if (!isDigit(Text[Position]) ||
      !parseInteger(engage(M.Offset), /*Signed=*/false))
    return fail(Plus, Messages::NoIndex);
  M.Offset->Span.extend(Plus);
  return true;
}

/// Parses "(r2.x << 2)".
bool Parser::parseShiftedIndex(MemoryAccess &M, TextSpan &Last) {
  // The caller has already seen the opening parenthesis.
  ++Position;
  if (!skipBlanks() || !parseRegister(engage(M.OffsetRegister)) ||
      !skipBlanks())
    return false;
  const TextSpan Shift = here();
  if (!rest().startswith("<<"))
    return fail(Shift, Messages::NoShift);
  take(2);
  if (!skipBlanks())
    return false;
  if (!parseInteger(engage(M.Shift), /*Signed=*/false))
    return fail(here(), Messages::NoPlainInteger);
  if (!skipBlanks())
    return false;
  // Moves Last to the closing parenthesis, where parseMemory then reports a missing bracket.
  Last = here();
  return accept(')') || fail(Last, Messages::OpenShift);
}
