/*
 * Exercises the target's hooks for branches, register copies and stack slots on the fixture's
 * block. Most checks compare the printed block, before and after a round trip or with fixed text,
 * so each case has to leave the block empty for the next one. For branches the path is analyze,
 * optionally reverse, remove and insert again, which must reproduce the same code.
 */
#include "Support/Recovery.h"
#include "TargetFixture.h"

using namespace llvm;

namespace {
struct BranchTest : TargetFixture {
  MachineBasicBlock *addBlock() {
    MachineBasicBlock *New = MF->CreateMachineBasicBlock();
    MF->push_back(New);
    return New;
  }
  // Initializers of members run after the constructor of the base class, so MF has to exist by
  // then; SetUp would be too late.
  MachineBasicBlock *B1 = addBlock(), *B2 = addBlock();
  MachineBasicBlock *T = nullptr, *F = nullptr;
  // Filled by analyzeBranch: the opcode first, then the sources of the condition, and the
  // modifiers last. The target block is not part of it.
  SmallVector<MachineOperand, 4> Cond;

  static MachineOperand block(MachineBasicBlock *B) {
    return MachineOperand::CreateMBB(B);
  }
  // Leaves out debug locations, since a branch inserted again has an empty one.
  std::string text() {
    std::string Text;
    raw_string_ostream OS(Text);
    for (MachineInstr &MI : *MBB) {
      MI.print(OS, /*IsStandalone=*/false, /*SkipOpers=*/false,
               /*SkipDebugLoc=*/true, /*AddNewLine=*/false, TII);
      OS << '\n';
    }
    return OS.str();
  }
};
} // namespace

TEST_F(BranchTest, InsertingWhatWasAnalysedGivesTheSameCode) {
  build(KGPU::BRANCH, {use(KGPU::P0_0), block(B1), imm(0x11)});
  build(KGPU::JUMP, {block(B2), imm(1)});
  std::string Before = text();
  // False means that the branches were understood, so T, F and Cond are usable.
  ASSERT_FALSE(TII->analyzeBranch(*MBB, T, F, Cond));
  EXPECT_EQ(T, B1);
  EXPECT_EQ(F, B2);
  EXPECT_EQ(Cond.size(), 3u);
  EXPECT_EQ(TII->removeBranch(*MBB), 2u);
  EXPECT_EQ(TII->insertBranch(*MBB, T, F, Cond, DebugLoc()), 2u);
  EXPECT_EQ(text(), Before);
}

TEST_F(BranchTest, ReversingTwiceChangesNothing) {
  // Reversed and Mods describe the condition after one reversal. For BRAA, not (a and b) equals
  // (not a) or (not b): the opcode becomes BRAO and both predicates are negated, which turns the
  // modifiers 1 into 1 | 0x10 | 0x40 = 0x51.
  struct {
    unsigned Opcode;
    std::vector<MachineOperand> Sources;
    unsigned Reversed;
    int64_t Mods;
  } Cases[] = {
      {KGPU::BRANCH, {use(KGPU::P0_0)}, KGPU::BRANCH, 0x11},
      {KGPU::BRAA, {use(KGPU::P0_0), use(KGPU::P0_1)}, KGPU::BRAO, 0x51},
      {KGPU::BRAC,
       {imm(0), imm(0), imm(0), imm(0), imm(24), use(KGPU::R0_0)},
       KGPU::BRAC,
       1}};
  for (auto &Case : Cases) {
    SCOPED_TRACE(TII->getName(Case.Opcode).str());
    Case.Sources.push_back(block(B1));
    Case.Sources.push_back(imm(1));
    build(Case.Opcode, Case.Sources);
    std::string Before = text();
    // analyzeBranch expects an empty condition, and the previous case has left its own here.
    Cond.clear();
    ASSERT_FALSE(TII->analyzeBranch(*MBB, T, F, Cond));
    EXPECT_FALSE(TII->reverseBranchCondition(Cond));
    EXPECT_EQ(Cond.front().getImm(), Case.Reversed);
    EXPECT_EQ(Cond.back().getImm(), Case.Mods);
    EXPECT_FALSE(TII->reverseBranchCondition(Cond));
    TII->removeBranch(*MBB);
    // A null false block means that the code falls through, so a single branch is inserted.
    TII->insertBranch(*MBB, T, nullptr, Cond, DebugLoc());
    EXPECT_EQ(text(), Before);
    TII->removeBranch(*MBB);
  }
}

TEST_F(BranchTest, SubgroupBranchesAreLeftAlone) {
  build(KGPU::GETONE, {block(B1), imm(1)});
  build(KGPU::JUMP, {block(B2), imm(1)});
  // True means that the block cannot be analyzed, which keeps generic passes from rewriting its
  // branches.
  EXPECT_TRUE(TII->analyzeBranch(*MBB, T, F, Cond));
}

TEST_F(BranchTest, CopiesBetweenClasses) {
  // A predicate cannot be set from a constant register in one step, so that copy goes through a
  // new virtual register. Its name %0 holds only while no earlier case creates one.
  struct {
    MCRegister Dst, Src;
    const char *Code; ///< Null: no instruction does it.
  } Cases[] = {{KGPU::R1_0, KGPU::R0_0, "$r1_0 = FMOVrr $r0_0, 1\n"},
               {KGPU::R1_0, KGPU::XC80_0, "$r1_0 = FMOVrr $xc80_0, 1\n"},
               {KGPU::HR1_0, KGPU::HR0_0, "$hr1_0 = HFMOVrr $hr0_0, 1\n"},
               {KGPU::P0_0, KGPU::R0_0, "$p0_0 = ANDri $r0_0, 1, 16777217\n"},
               {KGPU::P0_0, KGPU::P0_1, "$p0_0 = PREDMOVE $p0_1, 1\n"},
               {KGPU::P0_0, KGPU::XC80_0,
                "%0:fullrc = IMOVrr $xc80_0, 0\n"
                "$p0_0 = ANDri killed %0, 1, 16777217\n"},
               {KGPU::HR0_0, KGPU::R1_0, nullptr},
               {KGPU::R0_0, KGPU::P0_0, nullptr}};
  for (auto &Case : Cases) {
    std::string Code;
    // An unsupported copy does not return normally. Running it this way turns that into false, so
    // the loop can go on.
    bool Done = sys::runRecoverable([&] {
      TII->copyPhysReg(*MBB, MBB->end(), DebugLoc(), Case.Dst, Case.Src, false);
    });
    EXPECT_EQ(Done, Case.Code != nullptr);
    if (Done)
      EXPECT_EQ(text(), Case.Code);
    MBB->clear();
  }
}

TEST_F(BranchTest, OnlyWholeSlotsCountAsStackSlots) {
  int FI = MF->getFrameInfo().CreateStackObject(16, Align(4), false), Found;
  TII->storeRegToStackSlot(*MBB, MBB->end(), KGPU::R0_0, true, FI,
                           &KGPU::FullRCRegClass, nullptr);
  EXPECT_EQ(TII->isStoreToStackSlot(MBB->back(), Found), KGPU::R0_0);
  EXPECT_EQ(Found, FI);
  TII->loadRegFromStackSlot(*MBB, MBB->end(), KGPU::HR0_0, FI,
                            &KGPU::HalfRCRegClass, nullptr);
  EXPECT_EQ(TII->isLoadFromStackSlot(MBB->back(), Found), KGPU::HR0_0);
  // Operand 2 is the offset into the slot. At 4 the load no longer reads the slot from its start,
  // so 0, meaning no register, is expected.
  MBB->back().getOperand(2).setImm(4);
  EXPECT_EQ(TII->isLoadFromStackSlot(MBB->back(), Found), 0u);
}
