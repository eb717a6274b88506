#include "CodeGen/Encode/EmbeddedAssembly.h"
#include "EncodeFixture.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/IR/InlineAsm.h"

using namespace llvm;

namespace {
struct InlineAssembly : EncodeFixture {
  InlineAssembly() { sys::installFatalErrorHandler(); }

  /// The text for r5.z, the vector r4, a uniform register and hr3.w.
  std::string expand(const char *Template) {
    MachineFunction &MF = parseBlock("NOP 0, 1");
    MachineInstr &MI =
        *BuildMI(MF.front(), MF.front().begin(), DebugLoc(),
                 MF.getSubtarget().getInstrInfo()->get(TargetOpcode::INLINEASM))
             .addExternalSymbol(Template)
             .addImm(0)
             .addImm(InlineAsm::getFlagWord(InlineAsm::Kind_RegUse, 1))
             .addReg(KGPU::R5_2)
             .addImm(InlineAsm::getFlagWord(InlineAsm::Kind_RegUse, 4))
             .addReg(KGPU::R4_0)
             .addReg(KGPU::R4_1)
             .addReg(KGPU::R4_2)
             .addReg(KGPU::R4_3)
             .addImm(InlineAsm::getFlagWord(InlineAsm::Kind_RegUse, 1))
             .addReg(KGPU::HUR1_0)
             .addImm(InlineAsm::getFlagWord(InlineAsm::Kind_RegUse, 1))
             .addReg(KGPU::HR3_3);
    return expandInlineAssembly(MI, *TM);
  }
};
} // namespace

TEST_F(InlineAssembly, PutsRegistersInPlace) {
  const std::pair<const char *, const char *> Cases[] = {
      {"add.f $0, ${1}, $2;", "add.f r5.z, r4.x, hsr49.x;\n"},
      {"nop;  nop\n\tnop\n 1", "nop;\nnop;\nnop 1;\n"},
      {"$1.s2 $1.s!<3> $1.y $1.xyz $1.x0z", "r4.z r4.w r4.y r4.xyz r4.xoz;\n"},
      {"&$0 $3 $$", "22 hr3.w $;\n"},
      {"", " \n"},
      {"x:\n\tnop;\n\tnop", "x: \nnop;\n \nnop;\n"},
  };
  for (const auto &[Template, Text] : Cases)
    EXPECT_EQ(expand(Template), Text);
}

TEST_F(InlineAssembly, RefusesBadReferences) {
  const std::pair<const char *, const char *> Cases[] = {
      {"$x", "Bad $ operand number in inline asm string: '$x'"},
      {"$1.s!<64>", "Badly formed .s<index> in inline asm string: '$1.s!<64>'"},
      {"$1.00", "Swizzle component .00 is ill-formed"},
      {"$0.y", "Operand 0 has fewer components in inline asm string: '$0.y'"},
      {"$0.lo", ".lo is not available on reg R5.Z"},
      {"$1.xy.half, 1", "Unrecognized trailing reg specifier: '.half'"},
  };
  for (const auto &[Template, Expected] : Cases) {
    std::string Reason;
    EXPECT_FALSE(sys::runRecoverable(
        [&, Text = Template] { expand(Text); },
        [&] { Reason = sys::Exceptions::get_currthrd_SETJMP_reason(); }));
    EXPECT_NE(Reason.find(Expected), std::string::npos) << Reason;
  }
}
