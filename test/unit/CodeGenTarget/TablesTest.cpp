//===- TablesTest.cpp - What the catalogues become
//-------------------------===//

#include "TargetFixture.h"

using namespace llvm;

// Opcode enumerators come from the catalogue, descriptors through TableGen.
TEST_F(TargetFixture, EnumeratorsNameTheirDescriptors) {
  EXPECT_EQ(TII->getNumOpcodes(), KGPU::NumOpcodes);
  for (auto [Opcode, Name] : {std::pair(KGPU::AADDBAs32i, "AADDBAs32i"),
                              {KGPU::FADDrr, "FADDrr"},
                              {KGPU::PREDMOVE, "PREDMOVE"},
                              {KGPU::ZEROINIT_HIREG, "ZEROINIT_HIREG"}})
    EXPECT_EQ(TII->getName(Opcode), Name);
}

// The encoder, the printer and debug information compute with these.
TEST_F(TargetFixture, RegisterNumbersAreFixed) {
  EXPECT_EQ(KGPU::C0_0, 1);
  EXPECT_EQ(KGPU::HR47_3, 200);
  EXPECT_EQ(KGPU::HW_A0, 233u);
  EXPECT_EQ(KGPU::HW_WIID, 253u);
  EXPECT_EQ(KGPU::R5_1, 279);
  EXPECT_EQ(KGPU::UR7_3, 481);
  EXPECT_EQ(KGPU::XC0_0, 482);
  EXPECT_EQ(KGPU::XC2047_0, 482 + 2047);
  EXPECT_EQ(KGPU::XH0_0, 482 + 2048);
}
