//===- KGPUAsmParser.h - Parse assembly of the instruction printer --------===//
//
// LLVM's AsmPrinter needs this parser for inline assembly. It parses most of
// the syntax of KGPUInstPrinter, but no addresses of loads and stores. When
// programs are compiled, lib/Assembly parses inline assembly, in another
// syntax.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TESTING_TEXT_KGPUASMPARSER_H
#define KCLC_TESTING_TEXT_KGPUASMPARSER_H

#include "CodeGen/Target/ModifierWord.h"
#include "Testing/Text/KGPUOperand.h"
#include "llvm/MC/MCParser/MCTargetAsmParser.h"

namespace llvm {

class KGPUAsmParser : public MCTargetAsmParser {
public:
  KGPUAsmParser(const MCSubtargetInfo &STI, MCAsmParser &Parser,
                const MCInstrInfo &MII, const MCTargetOptions &Options)
      : MCTargetAsmParser(Options, STI, MII) {
    MCAsmParserExtension::Initialize(Parser);
  }

  bool ParseRegister(unsigned &Reg, SMLoc &Start, SMLoc &End) override;
  OperandMatchResultTy tryParseRegister(unsigned &Reg, SMLoc &Start,
                                        SMLoc &End) override;
  bool ParseInstruction(ParseInstructionInfo &Info, StringRef Name, SMLoc Loc,
                        OperandVector &Operands) override;
  /// There are no target-specific directives.
  bool ParseDirective(AsmToken) override {
    if (getTok().is(AsmToken::EndOfStatement))
      parseInstructionModifiers();
    return false;
  }
  bool MatchAndEmitInstruction(SMLoc Loc, unsigned &Opcode,
                               OperandVector &Operands, MCStreamer &Out,
                               uint64_t &ErrorInfo,
                               bool MatchingInlineAsm) override;

  /// Only needed for MS-style inline assembly.
  void convertToMapAndConstraints(unsigned, const OperandVector &) override {}

  // AsmParser can't parse statements that begin with a parenthesis. So
  // modifiers before a mnemonic are parsed wherever a statement may begin.
  void onBeginOfFile() override { parseInstructionModifiers(); }
  void onLabelParsed(MCSymbol *) override { parseInstructionModifiers(); }

private:
  void parseInstructionModifiers();
  void startStatement();
  bool addInstructionModifier(StringRef Name, SMLoc Loc);

  bool parseOperands(OperandVector &Operands);
  bool parseOperand(OperandVector &Operands);
  bool parseOperandModifiers(OperandMods &Mods);
  bool parseParenthesisedNumber(OperandVector &Operands);
  bool isSlot();
  bool parseSlot(OperandVector &Operands);
  bool parseImmediate(OperandVector &Operands, const OperandMods &Mods);
  bool parseExpression(OperandVector &Operands, const OperandMods &Mods);
  bool parseReal(OperandVector &Operands, const OperandMods &Mods);
  bool addNumber(OperandVector &Operands, const MCExpr &Value, SMLoc Start,
                 const OperandMods &Mods);

  bool matchInstruction(const OperandVector &Operands, SMLoc Loc, MCInst &Inst);
  bool addOperandModifiers(const MCInst &Inst, const KGPUOperand &O,
                           unsigned Index);

  /// The modifier word of the current statement.
  uint64_t InstModWord = Mod::Default;
};

} // namespace llvm

/// Registers the parser for both targets. Idempotent.
void LLVMInitializePavixAsmParser();

#endif // KCLC_TESTING_TEXT_KGPUASMPARSER_H
