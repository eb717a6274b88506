//===- TargetTripleTest.cpp - Test the target triples of chips ------------===//

#include "Chip/TargetTriple.h"
#include <gtest/gtest.h>

using llvm::Triple;

TEST(TargetTriple, TellsDeviceAndApplication) {
  struct {
    uint32_t Attributes;
    const char *Text;
    bool Device64, App64;
  } Cases[] = {{0, "k610v1", false, false},
               {1, "k610v1_64", true, true},
               {2, "k610v1-unknown-unknown-app64", false, true},
               {3, "k610v1_64-unknown-unknown-app32", true, false}};
  for (const auto &C : Cases) {
    const std::string Text = GetNormalizedTripleStr(0x06010000, C.Attributes);
    EXPECT_EQ(Text, C.Text);
    EXPECT_EQ(Triple::normalize(Text), Text);
    EXPECT_TRUE(isGPUTriple(Triple(Text)));
    EXPECT_EQ(is64BitGPUTriple(Triple(Text)), C.Device64);
    EXPECT_EQ(is64BitApplicationTriple(Triple(Text)), C.App64);
  }
}

// Graphics drivers specify the chip with an option.
TEST(TargetTriple, MayNameTheFamilyOnly) {
  for (const bool Is64 : {false, true}) {
    const Triple Family(Is64 ? "kgpu_64" : "kgpu");
    EXPECT_TRUE(isGPUTriple(Family));
    EXPECT_EQ(is64BitGPUTriple(Family), Is64);
    EXPECT_EQ(is64BitApplicationTriple(Family), Is64);
  }
  EXPECT_TRUE(is64BitApplicationTriple(Triple("kgpu-unknown-unknown-app64")));
}

TEST(TargetTriple, KnowsOtherArchitectures) {
  EXPECT_TRUE(isGPUTriple(Triple(GetNormalizedTripleStr(0x43020100, 0))));
  EXPECT_FALSE(isGPUTriple(Triple(GetNormalizedTripleStr(0x05030000, 0))));
  EXPECT_FALSE(isGPUTriple(Triple("x86_64-unknown-linux-gnu")));
}
