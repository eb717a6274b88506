/*
 * Checks how registers are numbered, classified and named, which of them share storage, which ones
 * a call preserves, and how hints tie virtual registers into vectors. Most tests run a table of
 * cases through one query. The register file mode matters to several of them: in a single pool,
 * full and half registers overlap, so reserving or saving one affects the other. The mode is kept
 * in the target machine, so a test sets it before it asks.
 */
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUMachineFunctionInfo.h"
#include "Support/Recovery.h"
#include "TargetFixture.h"

using namespace llvm;
using namespace llvm::KGPU;
using RI = KGPURegisterInfo;

TEST_F(TargetFixture, ClassesAndNumbersOfRegisters) {
  const RI &TRI = TII->getRegisterInfo();
  // The number within a file is four times the register plus the component: R5.Y is 5 * 4 + 1 =
  // 21, and constant 9 is C2.y. Uniform registers follow at 192. SP has no hardware number, given
  // as ~0u, and R_AL3 has no DWARF number, given as -1.
  struct {
    MCRegister Reg;
    const TargetRegisterClass *RC;
    unsigned ISA;
    int Dwarf;
    const char *Name;
  } Cases[] = {{R5_1, &FullRCRegClass, 21, 21, "R5.Y"},
               {HR47_3, &HalfRCRegClass, 191, 4096 + 191, "HR47.W"},
               {UR0_0, &UGPRCRegClass, 192, 3072, "UR0.X"},
               {HUR7_3, &HUGPRCRegClass, 223, 7168 + 31, "HUR7.W"},
               {HW_SP, &HWRCRegClass, ~0u, 12289, "SP"},
               {HW_A1, &HWRCRegClass, 1, 12294, "A1"},
               {HW_AL0 + 3, &HWRCRegClass, 5, -1, "R_AL3"},
               {P0_2, &PredRCRegClass, 2, 14338, "P0.Z"},
               {constReg(9, false), &FullCCRegClass, 9, 16384 + 9, "C2.y"},
               {constReg(0, true), &HalfCCRegClass, 0, 32768, "HC0.x"}};
  for (auto &Case : Cases) {
    SCOPED_TRACE(Case.Name);
    EXPECT_EQ(RI::getPhysRegClass(Case.Reg), Case.RC);
    EXPECT_EQ(TRI.getISARegNum(Case.Reg), Case.ISA);
    EXPECT_EQ(TRI.getDwarfRegNum(Case.Reg, false), Case.Dwarf);
    EXPECT_EQ(TRI.getPrettyName(Case.Reg), Case.Name);
  }
  EXPECT_EQ(getConstIndex(constReg(9, false)), 9u);
  EXPECT_EQ(getConstIndex(constReg(4095, true)), 4095u);
  // HC0_2 is a register of its own, apart from those constReg returns, but it has an index as
  // well.
  EXPECT_EQ(getConstIndex(HC0_2), 2u);
}

TEST_F(TargetFixture, ClassesOfGlobals) {
  // Null means that a global of this category and type gets no register class. Categories 22 and
  // 28, for example, take 32 bits but not 16.
  struct {
    unsigned Category;
    MVT VT;
    const TargetRegisterClass *RC;
  } Cases[] = {{0, MVT::f16, &HalfCCRegClass}, {2, MVT::i32, &FullRCRegClass},
               {10, MVT::i32, nullptr},        {22, MVT::i32, &FullRCRegClass},
               {22, MVT::i16, nullptr},        {28, MVT::i16, nullptr},
               {28, MVT::i32, &UGPRCRegClass}, {36, MVT::f32, &FullCCRegClass},
               {37, MVT::i8, &HalfCCRegClass}, {38, MVT::i32, nullptr}};
  for (auto &Case : Cases)
    EXPECT_EQ(RI::getRegisterClassForGlobal(Case.Category, Case.VT), Case.RC)
        << Case.Category;
}

TEST(RegisterAliases, ShareStorage) {
  // Full register N covers the half registers 2N and 2N + 1: R0_1 is number 1 and covers 2 and 3.
  // R24_0 is number 96 and would need half register 192, one past the last. Uniform registers
  // alias even if Overlap is false, and end in the same way at UR4_0.
  struct {
    MCRegister Reg;
    bool Overlap;
    SmallVector<MCPhysReg, 2> Aliases;
  } Cases[] = {{R0_1, true, {HR0_2, HR0_3}},
               {R23_3, true, {HR47_2, HR47_3}},
               {R24_0, true, {}},
               {HR2_1, true, {R1_0}},
               {R0_1, false, {}},
               {HR0_1, false, {}},
               {HUR0_1, false, {UR0_0}},
               {UR3_3, false, {HUR7_2, HUR7_3}},
               {UR4_0, true, {}},
               {P0_0, true, {}}};
  for (auto &Case : Cases) {
    SmallVector<MCPhysReg, 2> Aliases;
    // The result tells whether an alias was found.
    EXPECT_EQ(RI::getGPRAliasRegisters(Aliases, Case.Reg, Case.Overlap),
              !Case.Aliases.empty());
    EXPECT_EQ(Aliases, Case.Aliases) << Case.Reg.id();
    for (MCPhysReg Alias : Aliases)
      EXPECT_TRUE(RI::areOverlappingRegs(Alias, Case.Reg));
  }
  EXPECT_FALSE(RI::areOverlappingRegs(R0_0, HR1_0));
}

// Lists and masks, for a function that returns so many values.
TEST_F(TargetFixture, CalleesPreserveTheUpperRegisters) {
  const RI &TRI = TII->getRegisterInfo();
  // More returned values push the first preserved register up: with split pools from R3_0, number
  // 12, for one value to R9_1, number 37, for 32. In a single pool the half bound is twice the
  // full one, as 15 and 30 for R3_3 and HR7_2. List and mask may differ: for 22 values the mask
  // starts two full registers later.
  struct {
    unsigned NumReturned;
    RegisterFileMode Mode;
    MCPhysReg FirstFull, FirstHalf, MaskFull, MaskHalf;
    bool IsExternal = false;
  } Cases[] = {{1, RegFile_Split, R3_0, HR2_0, R3_0, HR2_0},
               {10, RegFile_Split, R3_3, HR2_2, R3_3, HR2_2},
               {32, RegFile_Split, R9_1, HR4_0, R9_1, HR4_0},
               {1, RegFile_SinglePool, R3_3, HR7_2, R3_3, HR7_2},
               {22, RegFile_SinglePool, R7_2, HR15_0, R8_0, HR16_0},
               // External functions have the default convention unless they
               // return more than 7 registers.
               {7, RegFile_SinglePool, R3_3, HR7_2, R3_3, HR7_2, true},
               {16, RegFile_SinglePool, R6_0, HR12_0, R6_0, HR12_0, true}};
  for (auto &Case : Cases) {
    SCOPED_TRACE(Case.NumReturned);
    Type *Ty =
        FixedVectorType::get(Type::getInt32Ty(Context), Case.NumReturned);
    auto *F = Function::Create(FunctionType::get(Ty, false),
                               Case.IsExternal ? GlobalValue::ExternalLinkage
                                               : GlobalValue::InternalLinkage,
                               "callee", M);
    // All cases share one target machine, so the mode of the case before is cleared first.
    TM->setRegFileMode(RegFile_Undecided);
    TM->setRegFileMode(Case.Mode);
    MachineFunction &Callee = MMI->getOrCreateMachineFunction(*F);
    std::set<MCPhysReg> Saved;
    // The list ends with register 0. A failing insertion reveals a duplicate.
    for (const MCPhysReg *I = TRI.getCalleeSavedRegs(&Callee); *I; ++I)
      EXPECT_TRUE(Saved.insert(*I).second);
    const uint32_t *Mask = TRI.getCallPreservedMask(*F, *TM);
    // 192 is the size of both files, and the enumerators within each are consecutive.
    for (unsigned I = 0; I < 192; ++I) {
      MCPhysReg Full = R0_0 + I, Half = HR0_0 + I;
      EXPECT_EQ(Saved.count(Full), Full >= Case.FirstFull);
      EXPECT_EQ(Saved.count(Half), Half >= Case.FirstHalf);
      EXPECT_EQ(MachineOperand::clobbersPhysReg(Mask, Full),
                Full < Case.MaskFull);
      EXPECT_EQ(MachineOperand::clobbersPhysReg(Mask, Half),
                Half < Case.MaskHalf);
    }
  }
}

// Aliases of a reserved register aren't free.
TEST_F(TargetFixture, TemporariesLeaveTheStackPointerAlone) {
  TM->setRegFileMode(RegFile_SinglePool);
  TM->Functions.shareStackPointer();
  SmallVector<MCPhysReg, 16> Free;
  // Fewer than 16 registers have to stop the test, since the checks below would hold for an empty
  // list. HR1_2 and HR1_3 are half registers 6 and 7, which make up R0_3.
  ASSERT_TRUE(TII->getRegisterInfo().findFreePhyRes(Free, *MF, &HalfRCRegClass,
                                                    /*Count=*/16));
  EXPECT_FALSE(is_contained(Free, HR1_2));
  EXPECT_FALSE(is_contained(Free, HR1_3));
}

TEST_F(TargetFixture, VectorsAreTiedByHints) {
  MachineRegisterInfo &MRI = MF->getRegInfo();
  Register V = MRI.createVirtualRegister(&FullRCRegClass);
  for (unsigned I = 1; I < 6; ++I)
    MRI.createVirtualRegister(&FullRCRegClass);
  KGPURI::setRegHint(MRI, V, KGPURI::RegMustVec, 4);
  // The word holds the position above bit 8 and the number of members that follow below it: for I
  // = 1 it is 0x102.
  for (unsigned I = 0; I < 4; ++I)
    EXPECT_EQ(KGPURI::getHintWord(MRI, V + I), I << 8 | (3 - I));
  // An existing vector hint isn't replaced.
  KGPURI::setRegHint(MRI, V, KGPURI::RegMustVec, 2);
  EXPECT_EQ(KGPURI::getVectorHint(MRI, V).getLength(), 4u);

  // Hints can't encode longer vectors.
  EXPECT_FALSE(sys::runRecoverable(
      [&] { KGPURI::setRegHint(MRI, V + 4, KGPURI::RegAgg, 257); }));

  Register Other = V + 4;
  // A vector member can't be replaced by a register outside its vector.
  EXPECT_FALSE(KGPURI::updateRegHint(V + 1, Other, MRI));
  MRI.setRegAllocationHint(Other, KGPURI::RegConst, R0_0);
  // Merging into V succeeds, but the constant hint doesn't displace the vector hint. Other + 1 has
  // no hint yet and takes over the one of Other.
  EXPECT_TRUE(KGPURI::updateRegHint(Other, V, MRI));
  EXPECT_EQ(KGPURI::getKind(MRI, V), KGPURI::RegMustVec);
  EXPECT_TRUE(KGPURI::updateRegHint(Other, Other + 1, MRI));
  EXPECT_EQ(KGPURI::getHintWord(MRI, Other + 1), unsigned(R0_0));
}
