//===- KGPUAsmParser.h - Reads what the instruction printer writes --------===//
//
// The parser that LLVM asks for when it has to assemble inline assembly on its
// way into a listing. Programs have theirs assembled by the component Assembly,
// whose language is another one. There is no way to write the address of a load
// or store here.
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
  /// There are no directives of our own.
  bool ParseDirective(AsmToken) override {
    if (getTok().is(AsmToken::EndOfStatement))
      parseInstructionModifiers();
    return false;
  }
  bool MatchAndEmitInstruction(SMLoc Loc, unsigned &Opcode,
                               OperandVector &Operands, MCStreamer &Out,
                               uint64_t &ErrorInfo,
                               bool MatchingInlineAsm) override;

  /// Only for assembly in the style of another compiler.
  void convertToMapAndConstraints(unsigned, const OperandVector &) override {}

  // LLVM knows no statement that begins with a parenthesis, so what stands in
  // front of a mnemonic is read where a statement may begin.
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

  /// The modifiers of the statement being read.
  uint64_t InstModWord = Mod::Default;
};

} // namespace llvm

/// Gives both targets this parser. Idempotent.
void LLVMInitializePavixAsmParser();

#endif // KCLC_TESTING_TEXT_KGPUASMPARSER_H
