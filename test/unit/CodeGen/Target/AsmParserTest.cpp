//===- AsmParserTest.cpp - Parse the instruction printer's output ---------===//

#include "TargetFixture.h"
#include "Testing/Text/KGPUAsmParser.h"
#include "Testing/Text/KGPUAsmPrinter.h"
#include "llvm/MC/MCAsmInfo.h"
#include "llvm/MC/MCContext.h"
#include "llvm/MC/MCInst.h"
#include "llvm/MC/MCInstPrinter.h"
#include "llvm/MC/MCObjectFileInfo.h"
#include "llvm/MC/MCStreamer.h"
#include "llvm/MC/TargetRegistry.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>

using namespace llvm;

namespace {

// Keeps the parsed instructions instead of emitting them. The other overrides exist because
// MCStreamer declares them pure virtual.
class Collector : public MCStreamer {
public:
  explicit Collector(MCContext &Context) : MCStreamer(Context) {}
  void emitInstruction(const MCInst &Inst, const MCSubtargetInfo &) override {
    // Stores a copy, because the parser's instruction need not outlive this call.
    Instructions.push_back(Inst);
  }
  bool emitSymbolAttribute(MCSymbol *, MCSymbolAttr) override { return true; }
  void emitCommonSymbol(MCSymbol *, uint64_t, unsigned) override {}
  void emitZerofill(MCSection *, MCSymbol *, uint64_t, unsigned,
                    SMLoc) override {}

  std::vector<MCInst> Instructions;
};

// Sends text through the assembly parser and back through the instruction printer, so that a test
// can compare strings instead of operands.
class AsmParser : public TargetFixture {
protected:
  /// Parses \p Text and returns the instructions as printed, or the errors.
  std::string parse(StringRef Text) {
    // Registration has to come first, since the target can create only parsers and printers that
    // it knows.
    LLVMInitializePavixAsmParser();
    LLVMInitializePavixAsmPrinter();
    const Target &T = TM->getTarget();
    const MCSubtargetInfo &STI = *TM->getMCSubtargetInfo();
    SourceMgr Sources;
    // The copy adds the terminating null that the lexer relies on, which a StringRef does not
    // promise.
    Sources.AddNewSourceBuffer(MemoryBuffer::getMemBufferCopy(Text), SMLoc());
    std::string Errors;
    // Without a handler, the messages would go to the error stream. Each becomes "line: message",
    // so the tests also check that an error is reported on the right line.
    Sources.setDiagHandler(
        [](const SMDiagnostic &D, void *Errors) {
          *static_cast<std::string *>(Errors) += std::to_string(D.getLineNo()) +
                                                 ": " + D.getMessage().str() +
                                                 "\n";
        },
        &Errors);
    const MCAsmInfo &MAI = *TM->getMCAsmInfo();
    MCContext Context(TM->getTargetTriple(), &MAI, TM->getMCRegisterInfo(),
                      &STI, &Sources);
    MCObjectFileInfo Sections;
    // Run starts by switching to the text section, because no initial section is suppressed below,
    // and it finds that section through this object.
    Sections.initMCObjectFileInfo(Context, /*PIC=*/false);
    Context.setObjectFileInfo(&Sections);
    Collector Out(Context);
    std::unique_ptr<MCAsmParser> Parser(
        createMCAsmParser(Sources, Context, Out, MAI));
    const MCTargetOptions Options;
    std::unique_ptr<MCTargetAsmParser> OfTarget(
        T.createMCAsmParser(STI, *Parser, *TM->getMCInstrInfo(), Options));
    // Must be set before Run, which hands each instruction and its operands to the target's
    // parser.
    Parser->setTargetParser(*OfTarget);
    Parser->Run(/*NoInitialTextSection=*/false);
    // Errors decide the result, not the value of Run. Instructions that were parsed on other lines
    // are dropped then.
    if (!Errors.empty())
      return Errors;

    std::unique_ptr<MCInstPrinter> Printer(
        T.createMCInstPrinter(TM->getTargetTriple(), 0, MAI,
                              *TM->getMCInstrInfo(), *TM->getMCRegisterInfo()));
    std::string Result;
    raw_string_ostream OS(Result);
    for (const MCInst &Inst : Out.Instructions) {
      Printer->printInst(&Inst, 0, "", STI, OS);
      OS << '\n';
    }
    return OS.str();
  }
};

} // namespace

TEST_F(AsmParser, ReadsInstructions) {
  // The printed form is canonical: registers and condition names become lower case, labels and
  // directives vanish, and a line without prefixes has an empty column between two tabs.
  // 4294967295 fills 32 bits and prints as the signed value -1. Whether (1.5) becomes h(1.5)
  // depends on the half registers beside it.
  const struct {
    const char *Text, *Printed;
  } Cases[] = {
      {"nop", "\t\tnop;\n"},
      {"(rpt5)nop\n(ss)nop", "\t(rpt5)\tnop;\n\t(ss)\tnop;\n"},
      {"(sy)(nop2)add.f r0.x, (neg)R1.Y, (abs)c5.z",
       "\t(sy)(nop2)\tadd.f\tr0.x, (neg)r1.y, (abs)c5.z;\n"},
      {"add.f r0.x, r1.x, c511.w", "\t\tadd.f\tr0.x, r1.x, c511.w;\n"},
      {"(rpt2)mad.f32 (sat)r0.y, (r)r1.x, r2.x, (r)r3.x",
       "\t(rpt2)\tmad.f32\t(sat)r0.y, (r)r1.x, r2.x, (r)r3.x;\n"},
      {"\n\nstart: (jp)add.s r1.x, r2.x, #-7",
       "\t(jp)\tadd.s\tr1.x, r2.x, -7;\n"},
      {"cmps.f.LT p0.x, r0.x, r1.x", "\t\tcmps.f.lt\tp0.x, r0.x, r1.x;\n"},
      {"cov.f32s16 (even)hr0.x, r0.x", "\t\tcov.f32s16\t(even)hr0.x, r0.x;\n"},
      {"mov.s32s32 r0.x, r0.y;", "\t\tmov.s32s32\tr0.x, r0.y;\n"},
      {"add.f r0.x, r1.x, (1.5)", "\t\tadd.f\tr0.x, r1.x, (1.5);\n"},
      {"add.f r0.x, r1.x, #-0.25", "\t\tadd.f\tr0.x, r1.x, (-0.25);\n"},
      {"add.f hr0.x, hr1.x, (1.5)", "\t\tadd.f\thr0.x, hr1.x, h(1.5);\n"},
      {"add.s r1.x, r2.x, #4294967295", "\t\tadd.s\tr1.x, r2.x, -1;\n"},
      {".text\n(sy)nop", "\t(sy)\tnop;\n"},
      {"saml r0.x, r1.x, r2.x, sample#2, texture#3",
       "\t\tsaml\tr0.x, r1.x, r2.x, sample#2, texture#3;\n"},
  };
  for (const auto &Case : Cases)
    EXPECT_EQ(parse(Case.Text), Case.Printed) << Case.Text;
}

TEST_F(AsmParser, ExplainsMistakes) {
  // Several cases sit just past a limit that the test above reaches: c512.x follows c511.w, and
  // 4294967296 is the first number that needs 33 bits. Modifiers, unlike register names, must be
  // in lower case. A bad prefix gives two messages for one line, because the rest of the line is
  // then read as a new statement, while parsing goes on after a failed line, so a later mistake is
  // reported too.
  const struct {
    const char *Text, *Errors;
  } Cases[] = {
      {"frob r0.x", "1: invalid instruction\n"},
      {"add.f r0.x", "1: invalid operand for instruction\n"},
      {"add.f r0.x, r1.x, label", "1: invalid operand for instruction\n"},
      {"add.f r0.x, r1.x, c512.x", "1: invalid operand for instruction\n"},
      {"ldg.u32 r0.x, r1.x", "1: invalid operand for instruction\n"},
      {"add.f r0.x r1.x", "1: unexpected token in argument list\n"},
      {"add.f r0.x, (NEG)r1.x, r1.y", "1: Unknown modifier\n"},
      {"add.f r0.x, (neg r1.x, r1.y",
       "1: Incorrectly formatted operand modifier\n"},
      {"add.f r0.x, r1.x, (5", "1: Missing closing parenthesis on operand\n"},
      {"add.f r0.x, (-5), r1.x", "1: unexpected token in operand\n"},
      {"add.f (abs)r0.x, r1.x, r1.y", "1: Invalid dst modifiers specified.\n"},
      {"add.f r0.x, (sat)r1.x, r1.y", "1: Invalid src modifiers specified.\n"},
      {"(rpt8)nop", "1: Repeat or nop number too high.\n"
                    "1: unexpected token at start of statement\n"},
      {"(ss)frob r0.x\n(sy)nop", "1: invalid instruction\n"},
      {"(ss)add.f r0.x r1.x\n\n(sy)nop\nfrob",
       "1: unexpected token in argument list\n4: invalid instruction\n"},
      {"add.s r1.x, r2.x, #4294967296", "1: number has more than 32 bits\n"},
      {"add.s r1.x, r2.x, (-2147483649)", "1: unexpected token in operand\n"},
      {"add.s r1.x, r2.x, #-2147483649", "1: number has more than 32 bits\n"},
      {"add.s r1.x, r2.x, (1.5)", "1: invalid operand for instruction\n"},
      {"(rpt)nop", "1: Number required for this modifier\n"
                   "1: unexpected token at start of statement\n"},
  };
  for (const auto &Case : Cases)
    EXPECT_EQ(parse(Case.Text), Case.Errors) << Case.Text;
}
