/*
 * Prints single operands the way inline assembly would show them, with their modifiers as
 * suffixes. Lambdas build the instructions into the fixture's block, a table pairs each with an
 * operand number and its text, and a loop compares the results.
 */
#include "TargetFixture.h"
#include "Testing/Text/KGPUAsmPrinter.h"
#include "llvm/MC/MCContext.h"
#include "llvm/MC/MCStreamer.h"

using namespace llvm;

TEST_F(TargetFixture, OperandsOfInlineAssembly) {
  KGPUAsmPrinter Printer(
      *TM, std::unique_ptr<MCStreamer>(createNullStreamer(MMI->getContext())));
  // Both values apply to source 0, which is operand 1 since operand 0 is the definition. The same
  // negation bit reads NOT on a bitwise operation and NEG on an addition.
  uint64_t AbsNeg = Mod::SrcMod[0].mask() | Mod::SrcRpt[0].mask(),
           Negate = uint64_t(Mod::Negate) << Mod::SrcMod[0].First;
  auto Source = [&](unsigned Opcode, uint64_t Mods) {
    return &build(
        Opcode, {def(KGPU::R0_0), use(KGPU::R1_1), use(KGPU::R2_0), imm(Mods)});
  };
  auto Float = [&](Type *Ty) {
    return &build(KGPU::FMOVri, {def(KGPU::R0_0),
                                 MachineOperand::CreateFPImm(cast<ConstantFP>(
                                     ConstantFP::get(Ty, 1.5))),
                                 imm(1)});
  };
  // The first virtual register has index 0 and the top bit set, hence the 2147483648 in its text.
  Register Virtual =
      MF->getRegInfo().createVirtualRegister(&KGPU::FullRCRegClass);
  struct {
    const MachineInstr *MI;
    unsigned OpNo;
    const char *Text;
  } Cases[] = {
      {Source(KGPU::FADDrr, AbsNeg), 1, "(r)r1.y.ABS.NEG"},
      {Source(KGPU::XORrr, Negate), 1, "r1.y.NOT"},
      {Source(KGPU::IADDrr, Negate), 1, "r1.y.NEG"},
      {Source(KGPU::FADDrr, Mod::Sat.mask()), 0, "r0.x.SAT"},
      {&build(KGPU::CVTi, {def(KGPU::R0_0), imm(7), imm(0x0105), imm(1)}), 2,
       "f32.i32"},
      {&build(KGPU::EXTENDREGUSE, {use(Virtual), imm(1)}), 0, "r2147483648"},
      {Float(Type::getFloatTy(Context)), 1, "1.500000e+00"},
      {Float(Type::getHalfTy(Context)), 1, "1.500000e+00"},
      {Float(Type::getDoubleTy(Context)), 1, ""}};
  for (auto &Case : Cases) {
    std::string Text;
    raw_string_ostream OS(Text);
    // False means success, even for the double, which prints nothing.
    EXPECT_FALSE(Printer.PrintAsmOperand(Case.MI, Case.OpNo, nullptr, OS));
    EXPECT_EQ(OS.str(), Case.Text);
  }
  // The table points to these instructions, so they may go only after the loop.
  MBB->clear();
}
