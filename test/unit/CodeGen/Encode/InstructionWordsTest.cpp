#include "CodeGen/Encode/FunctionEncoder.h"
#include "EncodeFixture.h"
#include "Instruction.h"
#include "Support/Recovery.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;

namespace {
struct InstructionWords : EncodeFixture {
  /// Returns the first word of the function that begins with \p MIR.
  uint64_t encode(const char *MIR) {
    MachineFunction &MF = parseBlock(MIR);
    KGPUEncodeContext Encoding(*TM, *M, Machine->getMMI());
    KGPUFunctionEncoder(Encoding, nullptr).encode(MF);
    Encoding.Code.resolveReferences();
    return Encoding.Code.getWords().front();
  }
};
} // namespace

TEST_F(InstructionWords, AreExact) {
  const struct {
    const char *MIR, *Word;
  } Cases[] = {
      {"$r1_1 = IADDrr $xc80_0, $r0_2, 1", "4230000500021050"},
      {"$r2_0 = ILOADg64 $r4_0, $r4_1, 16, 1, 1", "C006000801840021"},
      {"ISTOREg64 $r4_0, $r4_1, 16, $r2_0, $r2_1, $r2_2, $r2_3, 1, 1",
       "C0C6211001800010"},
      // Only the sync flag of a pseudo instruction is encoded.
      {"EXTENDREGUSE $r0_0, 4097", "1000000000000000"},
      // Components y and z of r2, texture 3, sampler 5.
      {"$r2_1, $r2_2, $hw_null0_0, $hw_null0_0 = FSAMi $r3_1, $r3_2, $r3_3, "
       "$r4_0, $r4_1, $r4_2, $r4_3, $r5_0, $r5_1, 3, 5, 0, 0, 0, 0, 6",
       "A0C0160806A0241B"},
      // Buffers, and the fourth component of element 200 in a constant buffer.
      {"$r2_0, $r2_1, $r2_2, $r2_3 = ILDGBi $r4_0, 0, $r5_0, $r5_1, $r5_2, 7, "
       "0, 2, 1",
       "C02A0E0814418C01"},
      {"$r2_0, $r2_1, $r2_2, $r2_3 = LDCii $r4_0, 3, 200, 5, 4, 0, 0, 1",
       "C0260A08C8C7B601"},
      // Without a result, the register before the data is encoded.
      {"$hw_r63_0 = AADDBAu32i $r4_0, $r4_1, $r5_0, $r5_1, $r5_2, 7, $r2_2, 0, "
       "1, 0, 0, 1",
       "C0360E0914640C01"},
  };
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.MIR);
    EXPECT_EQ(utohexstr(encode(Case.MIR), /*LowerCase=*/false, 16), Case.Word);
  }
}

TEST_F(InstructionWords, EarlyPreamblesHaveTheirOwnAddressRegisters) {
  for (const bool IsEarly : {false, true}) {
    MachineFunction &MF = parseBlock("$hw_a0_0 = IMOVAr $hr2_1, 1");
    TM->Preambles.setPreambleLastBlock(MF, &MF.front());
    TM->CompileOpts.EnableEarlyPreamble = IsEarly;
    KGPUEncodeContext Encoding(*TM, *M, Machine->getMMI());
    KGPUFunctionEncoder(Encoding, nullptr).encode(MF);
    EXPECT_EQ(Encoding.Code.getWords().front() >> 43 & 1, IsEarly);
  }
}

TEST_F(InstructionWords, WhoReturnsFromAYieldGoesOnBehindIt) {
  MachineFunction &MF = parseBlock("NOP 0, 1");
  MachineBasicBlock &First = MF.front(), &Last = MF.back();
  const TargetInstrInfo &TII = *MF.getSubtarget().getInstrInfo();
  BuildMI(First, First.begin(), DebugLoc(), TII.get(KGPU::YIELD))
      .addMBB(&Last)
      .addImm(/*Number=*/3)
      .addImm(1);
  auto *Returns = cast<GlobalVariable>(
      M->getOrInsertGlobal("YieldRetAddrArray", Type::getInt32Ty(Context)));
  BuildMI(Last, Last.begin(), DebugLoc(), TII.get(KGPU::JUMP_IMM))
      .addGlobalAddress(Returns, 3)
      .addImm(1);
  KGPUEncodeContext Encoding(*TM, *M, Machine->getMMI());
  KGPUFunctionEncoder(Encoding, nullptr).encode(MF);
  Encoding.Code.resolveReferences();
  EXPECT_EQ(model::decode(Encoding.Code.getWords()[2], {}).Target, -1);
}

// Decodes the words by the reference machine, which is independent of the
// encoder.
TEST_F(InstructionWords, MeanWhatTheInstructionSays) {
  const struct {
    const char *MIR, *Text;
  } Cases[] = {
      // Sources and their modifiers.
      {"$r1_0 = FADDrr $r0_0, $r0_1, 4289", "(sy)add.f r1.x, r0.x, |-r0.y|"},
      {"$r1_0 = IADDar $r0_0, $hw_a0_0, 5, $r0_0, 1",
       "add.s r1.x, r<a0 + 5>, r0.x"},
      {"$r1_0 = IADDar $xc80_0, $hw_a0_0, 5, $r0_0, 1",
       "add.s r1.x, c<a0 + 85>, r0.x"},
      {"$r1_0 = IADDri $r0_0, -1024, 1", "add.s r1.x, r0.x, 0xfffffc00"},
      {"$r1_0 = FADDri $r0_0, float -1.0, 65", "add.f r1.x, r0.x, -0x3f800000"},
      {"$hr1_0 = HFADDri $hr0_0, half 0xH3C00, 1",
       "add.f hr1.x, hr0.x, 0x3c00"},
      {"$r2_1 = FMAD32rrr $xc80_0, $r0_1, $xc81_0, 1",
       "mad.f32 r2.y, c20.x, r0.y, c20.y"},
      {"$r2_1 = IADDrr $r2_2, $r2_3, 311297",
       "(rpt2)add.s r2.y, (r)r2.z, (r)r2.w"},
      // Compares and special destinations.
      {"$p0_2 = FCMP32pri $r2_1, float 0.0, 5, 1", "cmps.f.ne p0.z, r2.y, 0x0"},
      {"$hw_a0_0 = IMOVAr $hr2_1, 1", "mov.s16s16 a0.x, hr2.y"},
      // Moves can encode any immediate.
      {"$r2_1 = FMOVri float 1.5, 1", "mov.f32f32 r2.y, 0x3fc00000"},
      {"$hr2_1 = HIMOVri -5, 1", "mov.s16s16 hr2.y, 0xfffb"},
      // Memory.
      {"$r2_1 = AADDgu32 $r2_2, $r2_3, -4096, $r3_0, 1, 1",
       "atomic.add.u32 r2.y, [r2.z + -4096], r3.x"},
      {"$r2_0, $r2_1, $r2_2, $r2_3 = ILDGA32 $xc81_0, $xc82_0, $r5_0, 300, 0, "
       "2, 1",
       "ldg.s32 r2.x, [c20.y + r5.x + 300], 2"},
      // Flow.
      {"BRANCH $p0_2, %bb.1, 17", "br !p0.z, +1"},
      {"NOP 6, 1", "nop 6"},
  };
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.MIR);
    model::EncodingTraits Traits;
    Traits.Addresses64 = true;
    EXPECT_EQ(toString(model::decode(encode(Case.MIR), Traits)), Case.Text);
  }
}

// An error ends the request, but doesn't affect the next one.
TEST_F(InstructionWords, WhatTheHardwareCannotDoIsRefused) {
  const struct {
    const char *MIR, *Reason;
  } Cases[] = {
      {"$r2_1 = IADDri $r2_1, 1024, 1",
       " Integer immediate operand is out of range of (-1024, 1023)"},
      {"$r2_1 = FADDri $r2_1, float 3.0, 1",
       "a constant that sources cannot name"},
      {"$r2_1 = FADDri $r2_1, float -1.0, 1", "the sign of a constant is lost"},
      {"$r2_1 = IADDrr $xc80_0, $xc81_0, 1",
       "Only one source operand of ALU2 can be located in constant memory"},
      {"$r2_1 = FMAD32rrr $r0_0, $xc81_0, $r0_1, 1",
       "source1 operand of ALU3 can not be located in constant memory"},
      {"$r2_1 = FRCPr $xc80_0, 1",
       "The source0 operand of EFU can not be const"},
      {"$r2_1 = COPY $r2_2", "pseudo instruction was not replaced"},
      {"NOP 7, 1", "number of nops exceed max of 6!"},
      {"$r2_1 = AADDgu32 $r2_2, $r2_3, -4097, $r3_0, 1, 1",
       "memory offset does not fit"},
      {"$r2_1 = ILOADg64 $r4_0, $r4_2, 16, 1, 1",
       "a 64-bit address needs consecutive registers"},
      {"$r2_1 = AADDBAu32i $r4_0, $r4_1, $r5_0, $r5_1, $r5_2, 7, $r2_3, 0, 1, "
       "0, 0, 1",
       "the data of a buffer atomic must follow its result"},
  };
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.MIR);
    std::string Reason;
    EXPECT_FALSE(sys::runRecoverable(
        [&] { encode(Case.MIR); },
        [&] { Reason = sys::Exceptions::get_currthrd_SETJMP_reason(); }));
    EXPECT_NE(Reason.find(Case.Reason), std::string::npos) << Reason;
  }
}
