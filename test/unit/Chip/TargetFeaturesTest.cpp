#include "Chip/TargetFeatures.h"
#include "gtest/gtest.h"
#include <thread>

TEST(ChipID, Strings) {
  struct {
    E_KGPU_ASICCHIPID Id;
    bool Is64;
    const char *Text;
  } const Cases[] = {{0x06010000, false, "k610v1"},
                     {0x06010002, true, "k610v3_64"},
                     {0x44020A10, false, "d210t1v1"},
                     {0x43010500, true, "c105v1_64"},
                     {0, false, "k000v1"},
                     {0x44FFFFFF, true, "d255255t15v16_6"}};
  for (const auto &C : Cases)
    EXPECT_EQ(KGPUChipID::chipID2ChipIdString(C.Id, C.Is64), C.Text);
}

TEST(TargetFeatures, EveryKnownChipHasOneGeneration) {
  EXPECT_GE(getKnownChips().size(), 84u); // Grows with new chips.
  for (E_KGPU_ASICCHIPID Chip : getKnownChips()) {
    ASSERT_TRUE(initializeTargetFeaturesOnce(Chip));
    const KGPUTargetFeatures &F = getTargetFeatures();
    EXPECT_EQ(F.Chip, Chip);
    EXPECT_NE(F.getFlag(KF_HAS_MK4_ENCODING), F.getFlag(KF_HAS_MK5_ENCODING));
    EXPECT_GE(F.getValue(KV_LOCAL_MEMORY_SIZE), 20480);
  }
}

TEST(TargetFeatures, UnlistedChips) {
  EXPECT_TRUE(initializeTargetFeaturesOnce(0));
  EXPECT_EQ(getTargetFeatures().getValue(KV_LOCAL_MEMORY_SIZE), -1);
  // In the newest family only, an unlisted patch is treated as the highest
  // listed one of its model.
  EXPECT_TRUE(initializeTargetFeaturesOnce(0x44021402));
  EXPECT_EQ(getTargetFeatures().Chip, 0x44021410u);
  for (E_KGPU_ASICCHIPID Chip : {0x06010077u, 0x44770000u, 0xFFFFFFFFu, 1u}) {
    EXPECT_FALSE(initializeTargetFeaturesOnce(Chip));
    EXPECT_EQ(getTargetFeatures().Chip, KGPUChipID::Unknown);
  }
}

TEST(TargetFeatures, ThreadsHaveTheirOwnChip) {
  ASSERT_TRUE(initializeTargetFeaturesOnce(0x06010000));
  std::thread([] { initializeTargetFeaturesOnce(0x44021400); }).join();
  EXPECT_TRUE(getTargetFeatureFlag(KF_HAS_MK4_ENCODING));
}
