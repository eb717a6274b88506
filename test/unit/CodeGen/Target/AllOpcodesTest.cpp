//===- AllOpcodesTest.cpp - Build and print every opcode ------------------===//

#include "TargetFixture.h"
#include "Testing/Text/KGPUAsmPrinter.h"
#include "llvm/CodeGen/MIRParser/MIRParser.h"
#include "llvm/CodeGen/MIRPrinter.h"
#include "llvm/MC/MCExpr.h"
#include "llvm/MC/MCInst.h"
#include "llvm/MC/MCInstPrinter.h"
#include "llvm/Support/MemoryBuffer.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

// Builds instructions from their descriptions alone, so that new opcodes are covered without a
// list to maintain. MBB is the block being filled, and it moves on whenever a terminator closes
// it.
struct AllOpcodesTest : TargetFixture {
  /// Returns the class of virtual registers for an operand class.
  static const TargetRegisterClass *getValueClass(int OperandClass) {
    // These operand classes are replaced by the classes that virtual registers are created with.
    // Any other class gives null, and createReg then uses the operand's class itself.
    switch (OperandClass) {
    case FullOpRCRegClassID:
    case AnyOpRCRegClassID:
      return &FullRCRegClass;
    case HalfOpRCRegClassID:
      return &HalfRCRegClass;
    default:
      return nullptr;
    }
  }

  Register createReg(int OperandClass) {
    const TargetRegisterClass *RC = getValueClass(OperandClass);
    return MF->getRegInfo().createVirtualRegister(
        RC ? RC : TII->getRegisterInfo().getRegClass(OperandClass));
  }
  /// Returns a register that has been defined.
  Register getInput(int OperandClass) {
    // One register per operand class is enough, as it is only read after its definition. The
    // reference into the map stays valid because createReg adds nothing to the map.
    Register &Reg = Inputs[OperandClass];
    if (!Reg) {
      Reg = createReg(OperandClass);
      // The definition goes to the start of the first block, not to MBB, so that it comes before
      // every use, including those in blocks added later.
      BuildMI(MF->front(), MF->front().begin(), DebugLoc(),
              TII->get(TargetOpcode::IMPLICIT_DEF), Reg);
    }
    return Reg;
  }

  // Appends one instruction with made-up operands to MBB. Target is used only if the opcode is a
  // branch that has a block operand.
  void build(unsigned Opcode, MachineBasicBlock &Target) {
    const MCInstrDesc &Desc = TII->get(Opcode);
    MachineInstrBuilder MIB = BuildMI(MBB, DebugLoc(), Desc);
    // The order of the tests matters: definitions come first in a description, and what has no
    // register class is a block or an immediate. A branch has its block just before its last
    // operand, so for a predicate, a block and modifiers, I = 1 gets the block because 1 + 2 == 3.
    for (unsigned I = 0; I != Desc.getNumOperands(); ++I) {
      const MCOperandInfo &Info = Desc.OpInfo[I];
      if (I < Desc.getNumDefs())
        MIB.addDef(createReg(Info.RegClass));
      else if (Info.RegClass >= 0)
        MIB.addReg(getInput(Info.RegClass));
      else if (Desc.isBranch() && I + 2 == Desc.getNumOperands())
        MIB.addMBB(&Target);
      else
        MIB.addImm(0);
    }
    // BuildMI has already added the implicit operands. Nothing defines the physical registers they
    // read, so without the undef flag the verifier would object to them.
    for (MachineOperand &MO : MIB->implicit_operands())
      if (MO.isUse())
        MO.setIsUndef();
    // Wide loads and stores of constant registers declare no operands.
    if (Desc.isVariadic() && Desc.variadicOpsAreDefs()) {
      // The number of registers written comes from the instruction tables, and consecutive
      // constant registers from XC0_0 on stand for them.
      unsigned NumDefs = KGPUInstrInfo::getISADstOpdLoc(Opcode, 0).End;
      // The signed comparison makes a negative End add no registers.
      for (unsigned I = 0; int(I) < int(NumDefs); ++I)
        MIB.addDef(XC0_0 + I);
      MIB.addImm(0).addImm(0).addImm(0).addImm(1).addImm(Mod::Default);
    }
  }

  // Prints the module before the function, which is the order a MIR file has, so that the parser
  // can read the text back.
  static std::string print(const Module &M, const MachineFunction &MF) {
    std::string Text;
    raw_string_ostream OS(Text);
    printMIR(OS, M);
    printMIR(OS, MF);
    return OS.str();
  }

  // Keyed by the class in the description, before getValueClass maps it, so two operand classes
  // that map to the same register class still get a register each.
  DenseMap<int, Register> Inputs;
};

TEST_F(AllOpcodesTest, VerifiesAndSurvivesMIR) {
  // The IR parser accepts only blocks that end in a terminator, and this function is printed and
  // parsed again below.
  ReturnInst::Create(Context,
                     BasicBlock::Create(Context, "", &MF->getFunction()));
  // The generic opcodes come first in the numbering and are skipped; those of the target follow up
  // to NumOpcodes.
  for (unsigned Opcode = LastGenericOpcode + 1; Opcode != NumOpcodes;
       ++Opcode) {
    bool EndsBlock = TII->get(Opcode).isTerminator();
    MachineBasicBlock *Next = nullptr;
    // Nothing but terminators may follow a terminator, so the next opcode needs a new block. It is
    // created before the instruction because a branch takes it as its target.
    if (EndsBlock) {
      Next = MF->CreateMachineBasicBlock();
      MF->push_back(Next);
    }
    build(Opcode, Next ? *Next : *MBB);
    if (!EndsBlock)
      continue;
    // Jumping and falling through both lead to Next, so one successor covers them. A return leads
    // nowhere, and an edge after it would be wrong.
    if (!TII->get(Opcode).isReturn())
      MBB->addSuccessor(Next);
    MBB = Next;
  }
  // The qualified name is needed because build in AllOpcodesTest hides the one in the fixture. The
  // last block has no terminator yet, and this gives it one.
  TargetFixture::build(END, {imm(1)});
  ASSERT_TRUE(MF->verify(nullptr, nullptr, /*AbortOnError=*/false));

  std::string Text = print(M, *MF);
  // The copy gets a context of its own, so it shares no types or constants with the original.
  LLVMContext OtherContext;
  std::unique_ptr<MIRParser> Parser = createMIRParser(
      MemoryBuffer::getMemBuffer(Text, M.getModuleIdentifier()), OtherContext);
  // The IR has to be parsed first, since the machine functions are attached to the functions in
  // it.
  std::unique_ptr<Module> Other = Parser->parseIRModule();
  ASSERT_TRUE(Other);
  MachineModuleInfo OtherMMI(TM.get());
  // parseMachineFunctions returns true on failure.
  ASSERT_FALSE(Parser->parseMachineFunctions(*Other, OtherMMI));
  EXPECT_EQ(
      print(*Other, *OtherMMI.getMachineFunction(*Other->getFunction("f"))),
      Text);
}

// Prints MCInst objects directly, without machine functions. Its print and imm hide the inherited
// ones, because they work on MC operands instead of machine operands.
struct PrinterTest : AllOpcodesTest {
  PrinterTest() {
    // Registers the printer with the target; without that, createMCInstPrinter returns null.
    LLVMInitializePavixAsmPrinter();
    Printer.reset(TM->getTarget().createMCInstPrinter(
        TM->getTargetTriple(), 0, *TM->getMCAsmInfo(), *TM->getMCInstrInfo(),
        *TM->getMCRegisterInfo()));
  }

  std::string print(unsigned Opcode, ArrayRef<MCOperand> Operands) {
    MCInst MI;
    MI.setOpcode(Opcode);
    for (const MCOperand &MO : Operands)
      MI.addOperand(MO);
    std::string Text;
    raw_string_ostream OS(Text);
    Printer->printInst(&MI, 0, "", *TM->getMCSubtargetInfo(), OS);
    return OS.str();
  }
  static MCOperand reg(unsigned Reg) { return MCOperand::createReg(Reg); }
  static MCOperand imm(int64_t Value) { return MCOperand::createImm(Value); }

  std::unique_ptr<MCInstPrinter> Printer;
};

TEST_F(PrinterTest, EveryOpcodeHasText) {
  for (unsigned Opcode = LastGenericOpcode + 1; Opcode != NumOpcodes;
       ++Opcode) {
    const MCInstrDesc &Desc = TII->get(Opcode);
    SmallVector<MCOperand, 32> Operands;
    for (unsigned I = 0; I != Desc.getNumOperands(); ++I)
      Operands.push_back(Desc.OpInfo[I].RegClass >= 0 ? reg(R1_0 + I) : imm(1));
    // Variadic opcodes have more operands than their descriptions declare, so zeros fill the list
    // up to 32 for the printer to read.
    Operands.resize(std::max<size_t>(Operands.size(), 32), imm(0));
    std::string Text = print(Opcode, Operands);
    EXPECT_TRUE(all_of(Text, [](char C) { return C == '\t' || isPrint(C); }))
        << TII->getName(Opcode).str() << Text;
    EXPECT_EQ(Text.back(), ';');
  }
}

TEST_F(PrinterTest, LinesShowModifiersAndTypes) {
  // A braced list cannot be deduced as an argument of print in every form used below, so the
  // lambda fixes the type of the list. Registers are numbered by component: XC0_0 + 21 is c5.y, as
  // 21 = 5 * 4 + 1.
  auto Print = [this](unsigned Opcode, std::initializer_list<MCOperand> Ops) {
    return print(Opcode, Ops);
  };
  // (sy), two repetitions in which source 0 advances.
  EXPECT_EQ(Print(FADDrr, {reg(R1_0), reg(R2_1), reg(XC0_0 + 21),
                           imm(1 << 12 | 2 << 17 | 1 << 14 | 3 << 6)}),
            "\t(sy)(rpt2)\tadd.f\tr1.x, (r)r2.y, (absneg)c5.y;");
  EXPECT_EQ(
      Print(IADDri, {reg(R1_0), reg(R2_0), imm(-5), imm(2 << 14 | 1 << 11)}),
      "\t(nop2)\tadd.s\t(sat)r1.x, r2.x, -5;");
  // Floating-point immediates are passed as raw bits: 0x3F800000 is 1.0 in single precision, and
  // 0x3800 below is 0.5 in half precision.
  EXPECT_EQ(Print(FADDri, {reg(R1_0), reg(R2_0), imm(0x3F800000), imm(1)}),
            "\t\tadd.f\tr1.x, r2.x, (1.0);");
  EXPECT_EQ(Print(FMULri, {reg(R1_0), reg(R2_0), imm(0x40490FDB), imm(1)}),
            "\t\tmul.f\tr1.x, r2.x, (pi);");
  EXPECT_EQ(Print(HFADDri, {reg(HR1_0), reg(HR2_0), imm(0x3800), imm(1)}),
            "\t\tadd.f\thr1.x, hr2.x, h(0.5);");
  // A half immediate is read as 16 signed bits, so 0xFFFF prints as -1 and not as 65535.
  EXPECT_EQ(Print(HIADDri, {reg(HR1_0), reg(HR2_0), imm(0xFFFF), imm(1)}),
            "\t\tadd.s\thr1.x, hr2.x, h(-1);");
  EXPECT_EQ(Print(ICMP32prr, {reg(P0_0), reg(R1_0), reg(R2_0), imm(3), imm(1)}),
            "\t\tcmps.s.ge\tp0.x, r1.x, r2.x;");
  EXPECT_EQ(Print(CVTr, {reg(HR0_0), reg(R1_0), imm(1 << 8), imm(1)}),
            "\t\tcov.f32f16\thr0.x, r1.x;");
  EXPECT_EQ(Print(FADDlr, {reg(R1_0), reg(HW_A0), imm(8), reg(R2_0), imm(1)}),
            "\t\tadd.f\tr1.x, l[a0 + 8], r2.x;");
  EXPECT_EQ(Print(ILOADg, {reg(R1_0), reg(R2_0), imm(-4), imm(1), imm(1)}),
            "\t\tldg.u32\tr1.x, [r2.x-4], 1;");
  // Bit 0x10 of the modifiers negates the predicate and prints as the exclamation mark.
  EXPECT_EQ(Print(BRANCH, {reg(P0_1), imm(7), imm(0x10)}), "\t\tbr\t!p0.y, 7;");
  EXPECT_EQ(Print(NOP, {imm(3), imm(0)}), "\t(rpt3)\tnop;");
}

} // namespace
