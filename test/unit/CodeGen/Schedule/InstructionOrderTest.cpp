//===- InstructionOrderTest.cpp - Whether instructions can be swapped -----===//

#include "CodeGen/Schedule/InstructionOrder.h"
#include "../Target/TargetFixture.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/Schedule/DependenceGraph.h"
#include "CodeGen/Target/ModifierWord.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

struct InstructionOrderTest : TargetFixture {
  InstructionOrderTest() { initializeTargetFeaturesOnce(0x44021400); }

  static MachineOperand implicitDef(Register R) {
    return MachineOperand::CreateReg(R, /*isDef=*/true, /*isImp=*/true);
  }
  static MachineOperand implicitUse(Register R) {
    return MachineOperand::CreateReg(R, /*isDef=*/false, /*isImp=*/true);
  }
  MachineInstr &move(Register To, Register From) {
    return build(IMOVrr, {def(To), use(From), imm(1)});
  }
  /// Adds a memory operand. An access without one might be volatile.
  MachineInstr &describe(MachineInstr &MI, bool IsVolatile) {
    auto Flags =
        MI.mayStore() ? MachineMemOperand::MOStore : MachineMemOperand::MOLoad;
    if (IsVolatile)
      Flags |= MachineMemOperand::MOVolatile;
    MI.addMemOperand(*MF, MF->getMachineMemOperand(MachinePointerInfo(), Flags,
                                                   4, Align(4)));
    return MI;
  }
  /// Whether the dependence graph handles \p MI. It is never used with
  /// scheduling boundaries, and doesn't model the registers of frame indexes.
  bool canSchedule(const MachineInstr &MI) {
    return !TII->isSchedulingBoundary(MI, MBB, *MF) &&
           none_of(MI.operands(),
                   [](const MachineOperand &MO) { return MO.isFI(); });
  }
  /// Whether the dependence graph has an edge from \p A to \p B.
  bool isOrdered(MachineInstr &A, MachineInstr &B) {
    std::vector<SUnit> Units = {SUnit(&A, 0), SUnit(&B, 1)};
    SUnit Exit;
    DependenceGraph(*MF, /*AA=*/nullptr).connect(Units, Exit, *MBB);
    return Units[1].isPred(&Units[0]);
  }
  MachineInstr &store(unsigned Opcode, Register Address, Register Data) {
    return describe(
        build(Opcode, {use(Address), imm(0), use(Data), use(HW_NULL0),
                       use(HW_NULL1), use(HW_NULL2), imm(1), imm(1)}),
        /*IsVolatile=*/false);
  }
  MachineInstr &load(unsigned Opcode, Register Result, Register Address,
                     bool IsVolatile = false) {
    return describe(
        build(Opcode, {def(Result), use(Address), imm(0), imm(1), imm(1)}),
        IsVolatile);
  }
};

TEST_F(InstructionOrderTest, NeighboursChangePlacesUnlessOneNotices) {
  MachineInstr &Scale =
      build(SCALErrr, {def(HR4_0), use(HR0_0), use(HR0_1), use(HR0_2),
                       imm(Mod::Default | Mod::Rpt.of(2)), implicitDef(HR4_1),
                       implicitDef(HR4_2)});
  MachineInstr &Repeated =
      build(FADDrr, {def(R5_0), use(R6_0), use(R7_0),
                     imm(Mod::Default | Mod::Rpt.of(1) | Mod::SrcRpt[0].of(1)),
                     implicitDef(R5_1), implicitUse(R6_1), implicitUse(R7_0)});
  MachineInstr &Indexed =
      build(FMOVra, {def(R8_0), use(R9_0), use(HW_A0), imm(0), imm(1)});
  MachineInstr &IntoArray =
      build(FMOVar, {def(R9_0), use(HW_A0), imm(0), use(R8_1), imm(1)});
  MachineInstr &Compare =
      build(UCMP32ri, {def(P0_1), use(R1_0), imm(9), imm(0), imm(1)});
  MachineInstr &Slot = build(ILOADp, {def(R10_0), MachineOperand::CreateFI(0),
                                      imm(0), imm(1), imm(1)});
  MachineInstr &Vector =
      build(ISTOREg, {use(R11_0), imm(0), use(R12_0), use(R12_1), use(R12_2),
                      use(HW_NULL2), imm(3), imm(1)});
  MachineInstr &Local = store(ISTOREl, R13_0, R13_1);
  struct {
    const char *Why;
    MachineInstr &A, &B;
    bool Allowed;
  } Rows[] = {
      {"nothing in common", move(R1_0, R2_0), move(R3_0, R4_0), true},
      {"both read", move(R1_0, R2_0), move(R3_0, R2_0), true},
      {"reads the result", move(R1_0, R2_0), move(R3_0, R1_0), false},
      {"writes the source", move(R1_0, R2_0), move(R2_0, R4_0), false},
      {"writes the same", move(R1_0, R2_0), move(R1_0, R4_0), false},
      {"implicit result", Scale, move(R1_0, HR4_2), false},
      {"full register around an implicit result", Scale, move(R1_0, R2_0),
       false},
      {"half of a result", move(R2_0, R3_0), move(HR8_0, HR4_1), false},
      {"repeated result", Repeated, move(R1_0, R5_1), false},
      {"repeated source", Repeated, move(R6_1, R1_0), false},
      {"behind a repeated source", Repeated, move(R6_2, R1_0), true},
      {"may be read by the index", Indexed, move(R9_3, R1_0), false},
      {"both may read it", Indexed, store(ISTOREg, R9_3, R9_2), true},
      {"may be written by the index", IntoArray, move(R1_0, R9_3), false},
      {"the index", Indexed, build(IMOVAr, {def(HW_A0), use(R1_0), imm(1)}),
       false},
      {"predicate", Compare,
       build(BRANCH, {use(P0_1), MachineOperand::CreateMBB(MBB), imm(1)}),
       false},
      {"other predicate", Compare,
       build(BRANCH, {use(P0_0), MachineOperand::CreateMBB(MBB), imm(1)}),
       true},
      {"address of a slot", Slot, move(HW_SP, R1_0), false},
      {"far slot", Slot, move(R1_0, HW_TREG32), false},
      {"stored vector", Vector, move(R12_2, R1_0), false},
      {"empty components", Vector, move(HW_NULL2, R1_0), true},
      {"same memory", Local, load(ILOADl, R1_0, R2_0), false},
      {"other memory", Local, load(ILOADg, R1_0, R2_0), true},
      {"two loads", load(ILOADg, R3_0, R4_0), load(ILOADg, R1_0, R2_0), true},
      {"two volatile loads", load(ILOADg, R3_0, R4_0, /*IsVolatile=*/true),
       load(ILOADg, R1_0, R2_0, /*IsVolatile=*/true), false},
      {"barrier", Local, build(BAR, {imm(1)}), false},
      {"arithmetic and a barrier", move(R1_0, R2_0), build(BAR, {imm(1)}),
       true},
  };
  TM->setRegFileMode(RegFile_SinglePool);
  for (const auto &Row : Rows) {
    EXPECT_EQ(canSwap(Row.A, Row.B), Row.Allowed) << Row.Why;
    EXPECT_EQ(canSwap(Row.B, Row.A), Row.Allowed) << Row.Why;
    if (!Row.Allowed && canSchedule(Row.A) && canSchedule(Row.B)) {
      EXPECT_TRUE(isOrdered(Row.A, Row.B)) << Row.Why;
      EXPECT_TRUE(isOrdered(Row.B, Row.A)) << Row.Why;
    }
  }
}

TEST_F(InstructionOrderTest, ReadersNeedWhatNobodyOverwrites) {
  MachineInstr &First = move(R1_0, R0_0);
  MachineInstr &Half = move(HR2_0, HR0_0); // Overlaps R1_0.
  MachineInstr &Last = build(IADDrr, {def(R2_0), use(R1_0), use(R3_0), imm(1)});
  move(R3_0, R0_0);
  MachineBasicBlock *Next = MF->CreateMachineBasicBlock();
  MF->push_back(Next);
  MBB->addSuccessor(Next);
  Next->addLiveIn(R2_0);
  KGPURegisterInfo::reserveForFunction(*MF, R5_0);

  EXPECT_EQ(findWriter(Last, R1_0).MI, &Half);
  EXPECT_EQ(findWriter(Last, HR2_1).MI, &First);
  EXPECT_EQ(findWriter(Last, HR2_1).Distance, 2u);
  EXPECT_FALSE(findWriter(Last, HR2_1, /*Most=*/1).MI);
  EXPECT_FALSE(findWriter(Last, R3_0).MI);
  EXPECT_TRUE(isAccessedBetween(First, Last, R1_0));
  EXPECT_FALSE(isAccessedBetween(First, Last, R3_0));
  struct {
    MachineInstr &Behind;
    MCRegister Reg;
    bool Needed;
  } Rows[] = {{First, R1_0, true},   {Last, R1_0, false},  {Last, R2_0, true},
              {First, R2_0, false},  {First, R3_0, true},  {Last, R3_0, false},
              {First, HR10_1, true}, {First, HR2_1, true}, {Last, HR4_1, true}};
  for (const auto &Row : Rows)
    EXPECT_EQ(isLiveAfter(Row.Behind, Row.Reg), Row.Needed)
        << KGPURegisterInfo::getPrettyName(Row.Reg).str();
}

TEST_F(InstructionOrderTest, PathsNeedWhatTheyRead) {
  MachineInstr &Scale =
      build(SCALErrr, {def(HR4_0), use(HR0_0), use(HR0_1), use(HR0_2),
                       imm(Mod::Default | Mod::Rpt.of(2)), implicitDef(HR4_1),
                       implicitDef(HR4_2)});
  MF->getRegInfo().freezeReservedRegs(*MF);
  struct {
    MCRegister Live;
    bool Needed;
  } Rows[] = {{HR4_0, true}, {HR4_2, true}, {R2_1, true}, {HR4_3, false}};
  for (const auto &Row : Rows) {
    MachineBasicBlock *Path = MF->CreateMachineBasicBlock();
    MF->push_back(Path);
    Path->addLiveIn(Row.Live);
    EXPECT_EQ(clobbersLiveIn(Scale, *Path), Row.Needed)
        << KGPURegisterInfo::getPrettyName(Row.Live).str();
  }
}

TEST_F(InstructionOrderTest, LanesRunOnlyWhatIsTheirOwn) {
  EXPECT_TRUE(isSpeculatableAfterRA(move(R1_0, R2_0)));
  EXPECT_FALSE(isSpeculatableAfterRA(move(R1_0, UR1_0)));
  EXPECT_FALSE(isSpeculatableAfterRA(move(UR1_0, R2_0)));
  EXPECT_FALSE(isSpeculatableAfterRA(load(ILOADl, R1_0, R2_0)));
}

} // namespace
