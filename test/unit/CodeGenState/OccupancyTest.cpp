/*
 * Checks how register use and work-group size limit waves, on a chip picked at start-up by its
 * feature values, whose register file gives 12288 / 64 = 192 registers per lane of a single wave.
 */
#include "CodeGen/State/Occupancy.h"
#include "Chip/TargetFeatures.h"
#include "Support/Recovery.h"
#include <gtest/gtest.h>

using namespace llvm::KGPU;

// 96 registers per fiber, 64 fibers in a wave, 16 waves on 2 processors with
// 12288 registers.
static const E_KGPU_ASICCHIPID Chip = [] {
  // getTargetFeatures() takes no chip, so features are initialized for Id before they are
  // compared. The result 0 means that no chip fits.
  for (E_KGPU_ASICCHIPID Id : getKnownChips()) {
    initializeTargetFeaturesOnce(Id);
    auto Is = [](E_KGPU_VALUE_ID V, int Value) {
      return getTargetFeatures().getValue(V) == Value;
    };
    if (Is(KV_MAX_GPR_FOOTPRINT, 96) && Is(KV_WAVE_SIZE, 64) &&
        Is(KV_WAVE_SLOTS, 16) && Is(KV_SHADER_PROCESSORS, 2) &&
        Is(KV_REGISTER_FILE_SIZE, 12288))
      return Id;
  }
  return 0u;
}();

TEST(Occupancy, RegistersLimitWaves) {
  ASSERT_NE(Chip, 0u);
  ASSERT_TRUE(initializeTargetFeaturesOnce(Chip));
  EXPECT_EQ(getNumWaves(12, Wavesize_Single), 16u);
  EXPECT_EQ(getNumWaves(12, Wavesize_Double), 8u);
  // Without registers, the 16 wave slots are the limit.
  EXPECT_EQ(getNumWaves(0, Wavesize_Double), 16u);
  EXPECT_EQ(getNumWaves(48, Wavesize_Single), 4u);
  // 12 registers allow 16 waves of single size, 13 allow 14.
  EXPECT_EQ(getHeadRoomForQuads(10, Wavesize_Single), 2u);
  // 192 / 47 and 192 / 48 both round down to 4 waves.
  EXPECT_EQ(getHeadRoomForQuads(47, Wavesize_Single), 1u);
  EXPECT_EQ(getHeadRoomForQuads(48, Wavesize_Single), 0u);
  EXPECT_FALSE(llvm::sys::runRecoverable(
      [] { getHeadRoomForQuads(49, Wavesize_Single); }));
  EXPECT_EQ(getNumScalarGPRsInHalfMode(), 192u);
}

TEST(Occupancy, LargeWorkGroupsLeaveFewRegisters) {
  ASSERT_TRUE(initializeTargetFeaturesOnce(Chip));
  EXPECT_FALSE(workGroupSizeMayNeedReuseGPR(256));
  EXPECT_FALSE(workGroupSizeMayNeedReuseGPR(1024));
  // 1280 fibers are 20 waves of 64, more than the 16 slots.
  EXPECT_TRUE(workGroupSizeMayNeedReuseGPR(1280));
  EXPECT_EQ(getThreadGPRLimit(1024, false), 12u);
  EXPECT_EQ(getThreadGPRLimit(64, false), 48u);
  EXPECT_EQ(getThreadGPRLimit(1280, false), 9u);
  EXPECT_EQ(getThreadGPRLimit(1280, true), 24u);
}
