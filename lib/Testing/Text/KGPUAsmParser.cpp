//===- KGPUAsmParser.cpp - Parse assembly of the instruction printer ------===//

#include "Testing/Text/KGPUAsmParser.h"
#include "llvm/MC/MCContext.h"
#include "llvm/MC/TargetRegistry.h"

using namespace llvm;
using namespace llvm::KGPU;

//===----------------------------------------------------------------------===//
// Modifiers before a mnemonic
//===----------------------------------------------------------------------===//

bool KGPUAsmParser::addInstructionModifier(StringRef Name, SMLoc Loc) {
  const bool IsRepeat = Name.startswith("rpt");
  if (IsRepeat || Name.startswith("nop")) {
    unsigned Number;
    if (Name.drop_front(3).getAsInteger(10, Number))
      return getParser().printError(Loc, "Number required for this modifier");
    if (Number >= (IsRepeat ? 8 : 4))
      return getParser().printError(Loc, "Repeat or nop number too high.");
    (IsRepeat ? Mod::Rpt : Mod::Nop).set(InstModWord, Number);
  } else if (Name == "sy") {
    Mod::Sync.set(InstModWord, 1);
  } else if (Name == "ss") {
    Mod::SyncShort.set(InstModWord, 1);
  } else if (Name == "ul") {
    Mod::Unlock.set(InstModWord, 1);
  } else if (Name == "jp") {
    Mod::JoinPoint.set(InstModWord, 1);
  } else {
    getParser().Warning(Loc, "unknown modifier is ignored");
  }
  return false;
}

void KGPUAsmParser::parseInstructionModifiers() {
  while (getTok().is(AsmToken::EndOfStatement))
    Lex();
  while (getTok().is(AsmToken::LParen)) {
    Lex();
    StringRef Name;
    getParser().parseIdentifier(Name);
    if (addInstructionModifier(Name, getTok().getLoc()))
      return;
    if (getTok().isNot(AsmToken::RParen)) {
      getParser().printError(getTok().getLoc(),
                             "Incorrectly formatted instruction modifier");
      return;
    }
    Lex();
  }
}

/// Has to be called after each statement, also after an invalid one.
void KGPUAsmParser::startStatement() {
  InstModWord = Mod::Default;
  parseInstructionModifiers();
  // After an error AsmParser skips the rest of the statement. This token keeps
  // it from skipping the next one.
  getLexer().UnLex(AsmToken(AsmToken::EndOfStatement, ""));
  Lex();
}

//===----------------------------------------------------------------------===//
// Statements
//===----------------------------------------------------------------------===//

bool KGPUAsmParser::ParseInstruction(ParseInstructionInfo &, StringRef Name,
                                     SMLoc Loc, OperandVector &Operands) {
  for (size_t Begin = 0; Begin != StringRef::npos;) {
    const size_t End = Name.find('.', Begin + 1);
    Operands.push_back(std::make_unique<KGPUOperand>(
        Name.slice(Begin, End),
        SMLoc::getFromPointer(Loc.getPointer() + Begin)));
    Begin = End;
  }
  if (!parseOperands(Operands))
    return false;
  getParser().eatToEndOfStatement();
  startStatement();
  return true;
}

bool KGPUAsmParser::parseOperands(OperandVector &Operands) {
  if (getTok().isNot(AsmToken::EndOfStatement))
    do
      if (parseOperand(Operands))
        return true;
    while (parseOptionalToken(AsmToken::Comma));
  return parseToken(AsmToken::EndOfStatement,
                    "unexpected token in argument list");
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

OperandMatchResultTy KGPUAsmParser::tryParseRegister(unsigned &Reg,
                                                     SMLoc &Start, SMLoc &End) {
  Start = getTok().getLoc();
  Reg = getTok().is(AsmToken::Identifier)
            ? parseRegisterName(getTok().getString())
            : MCRegister();
  if (!Reg)
    return MatchOperand_NoMatch;
  Lex();
  End = getTok().getLoc();
  return MatchOperand_Success;
}

bool KGPUAsmParser::ParseRegister(unsigned &Reg, SMLoc &Start, SMLoc &End) {
  return tryParseRegister(Reg, Start, End) != MatchOperand_Success;
}

/// Parses modifiers after the first parenthesis.
bool KGPUAsmParser::parseOperandModifiers(OperandMods &Mods) {
  do {
    StringRef Name;
    if (getParser().parseIdentifier(Name))
      return TokError("modifier expected");
    if (!Mods.add(Name))
      return TokError("Unknown modifier");
    if (parseToken(AsmToken::RParen, "Incorrectly formatted operand modifier"))
      return true;
  } while (parseOptionalToken(AsmToken::LParen));
  return false;
}

bool KGPUAsmParser::parseParenthesisedNumber(OperandVector &Operands) {
  return parseExpression(Operands, OperandMods()) ||
         parseToken(AsmToken::RParen, "Missing closing parenthesis on operand");
}

static SMLoc getEndBefore(const AsmToken &Next) {
  return SMLoc::getFromPointer(Next.getLoc().getPointer() - 1);
}

bool KGPUAsmParser::addNumber(OperandVector &Operands, const MCExpr &Value,
                              SMLoc Start, const OperandMods &Mods) {
  int64_t Number;
  if (Value.evaluateAsAbsolute(Number) && !isInt<32>(Number) &&
      !isUInt<32>(Number))
    return Error(Start, "number has more than 32 bits");
  Operands.push_back(std::make_unique<KGPUOperand>(
      Value, Start, getEndBefore(getTok()), Mods));
  return false;
}

/// Needed because parseExpression() returns the bits of floats as integers.
bool KGPUAsmParser::parseReal(OperandVector &Operands,
                              const OperandMods &Mods) {
  const SMLoc Start = getTok().getLoc();
  const bool IsNegative = parseOptionalToken(AsmToken::Minus);
  APFloat Value(0.0);
  if (errorToBool(Value
                      .convertFromString(getTok().getString(),
                                         APFloat::rmNearestTiesToEven)
                      .takeError()))
    return TokError("invalid floating point literal");
  Lex();
  if (IsNegative)
    Value.changeSign();
  Operands.push_back(std::make_unique<KGPUOperand>(
      Value, Start, getEndBefore(getTok()), Mods));
  return false;
}

bool KGPUAsmParser::parseExpression(OperandVector &Operands,
                                    const OperandMods &Mods) {
  if (getTok().is(AsmToken::Real))
    return parseReal(Operands, Mods);
  const SMLoc Start = getTok().getLoc();
  const MCExpr *Value;
  if (getParser().parseExpression(Value))
    return true;
  return addNumber(Operands, *Value, Start, Mods);
}

/// Parses "#" or "$" and an immediate. The value of -0 is the sign bit.
bool KGPUAsmParser::parseImmediate(OperandVector &Operands,
                                   const OperandMods &Mods) {
  const SMLoc Start = getTok().getLoc();
  Lex();
  if (getTok().is(AsmToken::Colon))
    return TokError("number expected");
  const bool IsNegative = getTok().is(AsmToken::Minus);
  const AsmToken &First = IsNegative ? getLexer().peekTok() : getTok();
  if (First.is(AsmToken::Real))
    return parseReal(Operands, Mods);
  const MCExpr *Value;
  if (getParser().parseExpression(Value))
    return true;
  int64_t Number;
  if (IsNegative && Value->evaluateAsAbsolute(Number) && !Number)
    Value = MCConstantExpr::create(INT32_MIN, getContext());
  return addNumber(Operands, *Value, Start, Mods);
}

/// Whether the next operand is a slot such as "sample#2" or "texture#3".
bool KGPUAsmParser::isSlot() {
  const StringRef Word = getTok().getString();
  return (Word == "sample" || Word == "texture") &&
         getLexer().peekTok().is(AsmToken::Hash);
}

bool KGPUAsmParser::parseSlot(OperandVector &Operands) {
  const StringRef Word = getTok().getString();
  Operands.push_back(std::make_unique<KGPUOperand>(
      StringRef(Word.data(), Word.size() + 1), getTok().getLoc()));
  Lex();
  return parseImmediate(Operands, OperandMods());
}

bool KGPUAsmParser::parseOperand(OperandVector &Operands) {
  OperandMods Mods;
  if (parseOptionalToken(AsmToken::LParen)) {
    if (getTok().is(AsmToken::Integer) || getTok().is(AsmToken::Real) ||
        getTok().is(AsmToken::Dot))
      return parseParenthesisedNumber(Operands);
    if (getTok().isNot(AsmToken::Identifier) &&
        getTok().isNot(AsmToken::String))
      return TokError("unexpected token in operand");
    if (parseOperandModifiers(Mods))
      return true;
  } else if (parseOptionalToken(AsmToken::Exclaim)) {
    Mods.SrcMod = 1;
  }

  switch (getTok().getKind()) {
  case AsmToken::Hash:
  case AsmToken::Dollar:
    return parseImmediate(Operands, Mods);
  case AsmToken::Identifier: {
    if (isSlot())
      return parseSlot(Operands);
    unsigned Reg;
    SMLoc Start, End;
    if (tryParseRegister(Reg, Start, End) == MatchOperand_Success) {
      Operands.push_back(std::make_unique<KGPUOperand>(Reg, Start, End, Mods));
      return false;
    }
    return parseExpression(Operands, Mods);
  }
  case AsmToken::String:
  case AsmToken::Integer:
  case AsmToken::Real:
  case AsmToken::LParen:
  case AsmToken::Dot:
    return parseExpression(Operands, Mods);
  default:
    return TokError("unexpected token in operand");
  }
}

void LLVMInitializePavixAsmParser() {
  for (const Target &T : TargetRegistry::targets())
    if (StringRef(T.getBackendName()) == "KGPU")
      TargetRegistry::RegisterMCAsmParser(
          const_cast<Target &>(T),
          [](const MCSubtargetInfo &STI, MCAsmParser &Parser,
             const MCInstrInfo &MII,
             const MCTargetOptions &Options) -> MCTargetAsmParser * {
            return new KGPUAsmParser(STI, Parser, MII, Options);
          });
}
