//===- OperandsTest.cpp - Hardware operands and modifiers -----------------===//

#include "TargetFixture.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

struct OperandsTest : TargetFixture {
  // Flattens a set into a plain list, so that one comparison covers the number, the order and the
  // repetition of its registers.
  static std::vector<unsigned> regs(const MachOpdSet &Set) {
    std::vector<unsigned> Result;
    for (unsigned I = 0; I != Set.getNumElems(); ++I)
      Result.push_back(Set.getReg(I));
    return Result;
  }
};

using Regs = std::vector<unsigned>;

TEST_F(OperandsTest, LayoutsLocateOperands) {
  // End is one past the last operand: the single result of COPY ends at 1, the 1024 results of
  // LDCK256ii at 1024.
  ISAOperandLoc Copy = KGPUInstrInfo::getISADstOpdLoc(TargetOpcode::COPY, 0);
  EXPECT_EQ(Copy.Type, ISA_REGISTER);
  EXPECT_EQ(Copy.End, 1);
  // This opcode has no source 1. Source 2 follows the four results and the
  // address.
  EXPECT_FALSE(KGPUInstrInfo::getISASrcOpdLoc(FLDGA16, 1).isPresent());
  // Four results and two address operands come first, and the absent source takes no room, so 4 +
  // 2 + 0 = 6.
  EXPECT_EQ(KGPUInstrInfo::getISASrcOpdLoc(FLDGA16, 2).First, 6);
  EXPECT_EQ(KGPUInstrInfo::getISADstOpdLoc(LDCK256ii, 0).End, 1024);

  bool IsFirst;
  // The local memory source of FADDlr takes machine operands 1 and 2, so operand 2 is inside ISA
  // operand 1 and operand 3 starts ISA operand 2. The result counts as ISA operand 0.
  EXPECT_EQ(KGPUInstrInfo::getISAOpdForLoc(FADDlr, 2, &IsFirst), 1u);
  EXPECT_FALSE(IsFirst);
  EXPECT_EQ(KGPUInstrInfo::getISAOpdForLoc(FADDlr, 3, &IsFirst), 2u);
  EXPECT_TRUE(IsFirst);
}

TEST_F(OperandsTest, TextureIdentifiersAreRegistersOrImmediates) {
  EXPECT_EQ(KGPUInstrInfo::getISASrcOpdLoc(FSAMi, 1).Type, ISA_REG_OR_IMM);
  SmallVector<MachineOperand, 24> Ops(4, def(R0_0));
  Ops.append(5, use(R1_0));
  Ops.append(2, imm(7));
  MachineInstr &MI = build(FSAMi, Ops);
  // The opcode alone only tells that either type may stand here. Given an instruction, the query
  // looks at the operand that is present.
  EXPECT_EQ(KGPUInstrInfo::getISASrcOpdLoc(MI, 1).Type, ISA_IMMEDIATE);
}

TEST_F(OperandsTest, RegistersAreListedWithoutNulls) {
  MachineInstr &Store =
      build(FSTOREp, {MachineOperand::CreateFI(3), imm(4), use(HW_NULL0),
                      use(R1_0), use(R1_2), use(HW_NULL1), imm(2), imm(1)});
  // Null registers fill unused data slots. The one at operand 2 is skipped, so the first listed
  // register, and with it FirstOpd, is at operand 3.
  MachOpdSet Data = KGPUInstrInfo::getISASrcOpd(Store, 0);
  EXPECT_EQ(regs(Data), (Regs{R1_0, R1_2}));
  EXPECT_EQ(Data.FirstOpd, 3u);
  // The destination of a store is its memory operand, here the frame index and the offset in
  // operands 0 and 1.
  MachOpdSet::MemoryRef Mem = KGPUInstrInfo::getISADstOpd(Store, 0).getMemory();
  EXPECT_EQ(Mem.FrameIndex, 3);
  EXPECT_EQ(Mem.Offset, 4);
  EXPECT_FALSE(Mem.HasIndex);
}

TEST_F(OperandsTest, RepeatsWidenOperands) {
  uint64_t Word = 0;
  // A repeat count of 3 means four executions. Only source 0 has its own repeat bit and advances
  // with the result; source 1 is listed four times with the same register.
  Mod::Rpt.set(Word, 3);
  Mod::SrcRpt[0].set(Word, 1);
  MachineInstr &Add =
      build(FADDrr, {def(R4_0), use(R1_0), use(R2_0), imm(Word)});
  EXPECT_EQ(regs(KGPUInstrInfo::getISADstOpd(Add, 0)),
            (Regs{R4_0, R4_1, R4_2, R4_3}));
  EXPECT_EQ(regs(KGPUInstrInfo::getISASrcOpd(Add, 0)),
            (Regs{R1_0, R1_1, R1_2, R1_3}));
  EXPECT_EQ(regs(KGPUInstrInfo::getISASrcOpd(Add, 1)),
            (Regs{R2_0, R2_0, R2_0, R2_0}));

  // Interpolation reads a pair of registers for any repeat count.
  MachineInstr &Bary = build(
      BARYi, {def(R4_0), imm(0), use(R1_0), use(R1_1), imm(Mod::Rpt.mask())});
  EXPECT_EQ(regs(KGPUInstrInfo::getISASrcOpd(Bary, 1)).size(), 2u);
}

TEST_F(OperandsTest, ALUSourcesMayBeRelativeOrInLocalMemory) {
  MachineInstr &Relative =
      build(FMOVra, {def(R4_0), use(R1_0), use(HW_A0), imm(-2), imm(0)});
  MachOpdSet Src = KGPUInstrInfo::getISASrcOpd(Relative, 0);
  // Only the base register is listed. The address register and the signed offset are reported by
  // the other two queries.
  EXPECT_EQ(regs(Src), Regs{R1_0});
  EXPECT_TRUE(Src.isRegRelAddr());
  EXPECT_EQ(Src.getRelOffset(), -2);

  MachineInstr &Local =
      build(ANDrl, {def(R4_0), use(R1_0), use(HW_A0), imm(8), imm(0)});
  Src = KGPUInstrInfo::getISASrcOpd(Local, 1);
  EXPECT_EQ(Src.Kind, MachOpdSet::LocalMemory);
  EXPECT_TRUE(Src.isRegRelAddr());
  EXPECT_EQ(Src.getRelOffset(), 8);

  // This form has an offset but no address register, so the operand is local memory without being
  // relative.
  MachineInstr &Direct = build(ANDrd, {def(R4_0), use(R1_0), imm(16), imm(0)});
  Src = KGPUInstrInfo::getISASrcOpd(Direct, 1);
  EXPECT_EQ(Src.Kind, MachOpdSet::LocalMemory);
  EXPECT_FALSE(Src.isRegRelAddr());
  EXPECT_EQ(Src.getRelOffset(), 16);
}

TEST_F(OperandsTest, JoinPointsGoBeforeInstructionsWithoutTheFlag) {
  MachineInstr &Branch =
      build(PREDT, {use(P0_0), MachineOperand::CreateMBB(MBB), imm(1)});
  MachineInstr &End = build(END, {imm(1)});
  KGPUInstrInfo::attachJoinPoint(Branch);
  // The flag is bit 21, 0x200000, and is added to the word 1 that the branch already had.
  EXPECT_EQ(KGPUInstrInfo::getModifierVal(Branch), 0x200001u);
  KGPUInstrInfo::attachJoinPoint(End);
  // END can't carry the flag, so its word stays 1 and a NOP is put between the branch and it,
  // which makes three instructions.
  EXPECT_EQ(KGPUInstrInfo::getModifierVal(End), 1u);
  ASSERT_EQ(MBB->size(), 3u);
  EXPECT_EQ(std::next(MBB->begin())->getOpcode(), NOP);
  // With this option even the branch, which took the flag before, gets another instruction, and
  // the block grows from three to four.
  TM->CompileOpts.JoinPointFlag = true;
  KGPUInstrInfo::attachJoinPoint(Branch);
  EXPECT_EQ(MBB->size(), 4u);
}

} // namespace
