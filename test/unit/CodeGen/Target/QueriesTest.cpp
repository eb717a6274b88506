//===- QueriesTest.cpp - Queries about single instructions ----------------===//

#include "Chip/TargetFeatures.h"
#include "CodeGen/Target/Instr/InstrPredicates.h"
#include "TargetFixture.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

struct QueriesTest : TargetFixture {
  // The base constructor has already made the target machine. The features are set here so that
  // they are known before a test body runs its first query.
  QueriesTest() { initializeTargetFeaturesOnce(0x44021400); }

  Register vreg(const TargetRegisterClass &RC) {
    return MF->getRegInfo().createVirtualRegister(&RC);
  }
  /// Builds an addition.
  MachineInstr &add(Register Dst, Register A, Register B, uint64_t Word = 1) {
    return build(FADDrr, {def(Dst), use(A), use(B), imm(Word)});
  }
  /// Builds a sample of texture 13 with sampler 14 and \p Mode.
  MachineInstr &sample(unsigned Opcode, unsigned Mode, uint64_t Word) {
    SmallVector<MachineOperand, 24> Ops;
    const MCInstrDesc &Desc = TII->get(Opcode);
    // Immediates get the value 100 plus their operand number, so a test can tell from the value
    // which operand a query picked: 113 is operand 13. A negative register class marks an operand
    // that isn't a register.
    for (unsigned I = 0; I != Desc.getNumOperands(); ++I)
      Ops.push_back(I < Desc.getNumDefs()         ? def(HR4_0 + I)
                    : Desc.OpInfo[I].RegClass < 0 ? imm(100 + I)
                    : Desc.OpInfo[I].RegClass == PredRCRegClassID
                        ? use(P0_1)
                        : use(R1_0 + I));
    Ops.back() = imm(Word);
    // The mode stands before the modifier word, and also before the predicate and the A1 operand
    // where the opcode has them. Its number is the size minus 2, or minus 4 with both.
    unsigned ModeNo = Ops.size() - 2 - TEXInstrInfo::isPredicated(Opcode) -
                      InstrKind(Opcode).has(TEX::A1);
    Ops[ModeNo] = imm(Mode);
    return build(Opcode, Ops);
  }
};

TEST_F(QueriesTest, LatencyKnowsWhatAddsLast) {
  MachineInstr &Mul = add(R1_0, R2_0, R3_0);
  MachineInstr &Mad =
      build(FMAD32rrr, {def(R5_0), use(R2_0), use(R3_0), use(R1_0), imm(1)});
  MachineInstr &Square =
      build(FMAD32rrr, {def(R5_0), use(R1_0), use(R3_0), use(R1_0), imm(1)});
  // Mad reads R1_0 only as the value that is added last, which shortens the latency to 2. Square
  // also multiplies by it and needs the full 4, as does a query that names no register.
  EXPECT_EQ(KGPUInstrInfo::computeLatency(&Mul, &Mad, R1_0), 2u);
  EXPECT_EQ(KGPUInstrInfo::computeLatency(&Mul, &Square, R1_0), 4u);
  EXPECT_EQ(KGPUInstrInfo::computeLatency(&Mul, &Mad, 0), 4u);
}

TEST_F(QueriesTest, ConstantsStandWhereTheHardwareReadsThem) {
  // OpNo counts the result as operand 0. The first three rows differ only in the other source: a
  // constant is refused if that source is the same register or already a constant.
  struct {
    unsigned Opcode;
    std::vector<MachineOperand> Operands;
    unsigned OpNo;
    bool Allowed;
  } Rows[] = {
      {FADDrr, {def(R1_0), use(R2_0), use(R3_0)}, 1, true},
      {FADDrr, {def(R1_0), use(R2_0), use(R2_0)}, 1, false},
      {FADDrr, {def(R1_0), use(R2_0), use(C0_1)}, 1, false},
      {FADDra, {def(R1_0), use(R2_0), use(R3_0), use(HW_A0), imm(0)}, 2, false},
      {FABSNEGr, {def(R1_0), use(R2_0)}, 1, true},
      {FMAD32rrr, {def(R1_0), use(R2_0), use(R3_0), use(R4_0)}, 2, false},
      {FMAD32rrr, {def(R1_0), use(R2_0), use(R3_0), use(R4_0)}, 3, true},
      {SHRM32rrr, {def(R1_0), use(R2_0), use(R3_0), use(R4_0)}, 3, false},
      {FRCPr, {def(R1_0), use(R2_0)}, 1, false},
  };
  for (auto &Row : Rows) {
    // The rows leave out the modifier word, which has to be the last operand.
    Row.Operands.push_back(imm(1));
    EXPECT_EQ(KGPUInstrInfo::isOpdConstAllowed(build(Row.Opcode, Row.Operands),
                                               Row.OpNo),
              Row.Allowed)
        << TII->getName(Row.Opcode).str() << " operand " << Row.OpNo;
  }
}

TEST_F(QueriesTest, SafeToDeleteRespectsUsesAndMarks) {
  MachineInstr &Live = add(R1_0, R2_0, R3_0);
  EXPECT_FALSE(KGPUInstrInfo::isSafeToDelete(Live, false));
  // The result isn't used by any instruction here, but only the dead mark makes the addition
  // deletable.
  Live.getOperand(0).setIsDead();
  EXPECT_TRUE(KGPUInstrInfo::isSafeToDelete(Live, false));
  // A kill mark on a source blocks the deletion unless the second argument allows for it.
  Live.getOperand(1).setIsKill();
  EXPECT_FALSE(KGPUInstrInfo::isSafeToDelete(Live, false));
  EXPECT_TRUE(KGPUInstrInfo::isSafeToDelete(Live, true));
  // A move of a register to itself can go although its result isn't marked dead. The word decides:
  // with bit 0 cleared below, the same move has to stay.
  MachineInstr &Self = build(IMOVrr, {def(R1_0), use(R1_0), imm(0x400001)});
  EXPECT_TRUE(KGPUInstrInfo::isSafeToDelete(Self, false));
  KGPUInstrInfo::setModifierVal(Self, 0x400000);
  EXPECT_FALSE(KGPUInstrInfo::isSafeToDelete(Self, false));
}

TEST_F(QueriesTest, SampleOperandsCountFromTheEnd) {
  // The four opcodes differ in their trailing operands, yet the same operand numbers are expected
  // for all. The modes packed into 0xAB are unlike, 3 and 5, so swapped fields would be noticed.
  for (unsigned Opcode : {FSAMi, FSAMip, FSAMiA1, FSAMiA1p}) {
    MachineInstr &MI = sample(Opcode, /*Mode=*/0xAB, /*Word=*/1);
    EXPECT_EQ(TEXInstrInfo::getTextureID(MI)->getImm(), 113);
    EXPECT_EQ(TEXInstrInfo::getSamplerID(MI)->getImm(), 114);
    EXPECT_EQ(TEXInstrInfo::getSamplerAttrs(MI), 115u);
    EXPECT_EQ(TEXInstrInfo::getTexBaseID(MI).getImm(), 116);
    EXPECT_EQ(TEXInstrInfo::getSrc2Mode(MI), 3);
    EXPECT_EQ(TEXInstrInfo::getSrc1Mode(MI), 5u);
  }
  EXPECT_EQ(TEXInstrInfo::getPixelID(sample(FSAMGPip, 0, 1)),
            &MBB->back().getOperand(20));
  // A buffer query has its texture right behind the first operand, and an instruction without a
  // texture gives null.
  EXPECT_EQ(TEXInstrInfo::getTextureID(sample(GETBUFi, 0, 1))->getImm(), 101);
  EXPECT_EQ(TEXInstrInfo::getTextureID(add(R1_0, R2_0, R3_0)), nullptr);
}

TEST_F(QueriesTest, ResultTypesFollowTheRegisters) {
  // The result registers are half ones, but without a mask none is written.
  EXPECT_EQ(TEXInstrInfo::getDstDataType(sample(FSAMi, 0, 2)), KGPU_DT_F16);
  EXPECT_EQ(TEXInstrInfo::getDstDataType(sample(FSAMi, 0, 0)), KGPU_DT_F32);
  // Half result registers would give F16 as above, but the byte flag takes precedence over them.
  EXPECT_EQ(TEXInstrInfo::getDstDataType(
                sample(FSAMi, 0, Mod::ByteInFull.mask() | 1)),
            KGPU_DT_S8_32);
  EXPECT_EQ(KGPUInstrInfo::getKGPUDataType(
                build(HRCPr, {def(HR1_0), use(HR2_0), imm(1)})),
            KGPU_DT_F16);
  bool HasFull, HasHalf;
  KGPUInstrInfo::hasFullAndHalfSrc(
      build(MAD32F16rrr,
            {def(R1_0), use(HR2_0), use(HR3_0), use(R4_0), imm(1)}),
      HasFull, HasHalf);
  EXPECT_TRUE(HasFull && HasHalf);
}

TEST_F(QueriesTest, ConversionsClampToNarrowTypes) {
  using Info = MOVCVTInstrInfo;
  // Equal types don't rule out saturation by themselves; 16 bits have it, 32 bits don't.
  EXPECT_TRUE(Info::isSatAvail(KGPU_DT_S16, KGPU_DT_S16));
  EXPECT_FALSE(Info::isSatAvail(KGPU_DT_S32, KGPU_DT_S32));
}

TEST_F(QueriesTest, MovesAreBuiltForTheirRegister) {
  // An immediate has no register class of its own, so the class of the destination alone selects
  // the half opcode.
  MachineInstr *Half = MOVCVTInstrBuilder::buildMove(
      *MBB, MBB->end(), vreg(HalfRCRegClass), imm(3));
  EXPECT_EQ(Half->getOpcode(), HFMOVri);
}

TEST_F(QueriesTest, DumpsSpellModifiersOut) {
  auto Text = [&](uint64_t Word) {
    std::string Text;
    raw_string_ostream OS(Text);
    printModifier(OS, add(R1_0, R2_0, R3_0, Word));
    return OS.str();
  };
  EXPECT_EQ(Text(0), "");
  // Bits 14 and up have two meanings. With a repeat count they are the repeat flags of the
  // sources, here 1:0:0; without one, as in the next line, they are a number of nops.
  EXPECT_EQ(Text(2 << 17 | 1 << 14 | 1 << 12), " rpt=2:1:0:0 (sy)");
  EXPECT_EQ(Text(2 << 14 | 1 << 21), " (nop2) (jp)");
}

} // namespace
