/*
 * Checks how many waves fit into a chip's registers, how many registers a work-group leaves to
 * each lane, and which wave size a shader gets from those limits. The expected numbers hold for
 * one chip configuration only, so a search over the known chips picks a matching one before the
 * tests run. The target features are shared state: the search and the tests select a chip by
 * initializing them, and the queries that follow depend on that selection.
 */
#include "Chip/TargetFeatures.h"
#include "CodeGen/State/ModuleState.h"
#include <gtest/gtest.h>

using namespace llvm::KGPU;

// 96 registers per lane, 64 lanes in a wave, 16 waves on 2 processors with
// 12288 registers.
static const E_KGPU_ASICCHIPID Chip = [] {
  for (E_KGPU_ASICCHIPID Id : getKnownChips()) {
    // Is reads the features selected here, so this call has to come before the comparisons in each
    // round.
    initializeTargetFeaturesOnce(Id);
    auto Is = [](E_KGPU_VALUE_ID V, int Value) {
      return getTargetFeatures().getValue(V) == Value;
    };
    if (Is(KV_MAX_GPR_FOOTPRINT, 96) && Is(KV_WAVE_SIZE, 64) &&
        Is(KV_WAVE_SLOTS, 16) && Is(KV_SHADER_PROCESSORS, 2) &&
        Is(KV_REGISTER_FILE_SIZE, 12288))
      return Id;
  }
  // No known chip matches. The first test compares with this 0 to report it.
  return 0u;
}();

TEST(Occupancy, RegistersLimitWaves) {
  ASSERT_NE(Chip, 0u);
  ASSERT_TRUE(initializeTargetFeaturesOnce(Chip));
  // 12288 / (12 * 64) gives 16 single waves, and 12288 / (12 * 128) gives 8 double ones. A
  // footprint of 0 sets no register limit, which leaves the 16 wave slots as the bound.
  EXPECT_EQ(getNumWaves(12, Wavesize_Single), 16u);
  EXPECT_EQ(getNumWaves(12, Wavesize_Double), 8u);
  EXPECT_EQ(getNumWaves(0, Wavesize_Double), 16u);
  EXPECT_EQ(getNumWaves(48, Wavesize_Single), 4u);
  EXPECT_EQ(getNumScalarGPRsInHalfMode(), 192u);
}

TEST(Occupancy, LargeWorkGroupsLeaveFewRegisters) {
  ASSERT_TRUE(initializeTargetFeaturesOnce(Chip));
  // 16 waves of 64 lanes hold 1024 items, so 1280 is the one size here that cannot be resident at
  // once.
  EXPECT_FALSE(workGroupSizeMayNeedReuseGPR(256));
  EXPECT_FALSE(workGroupSizeMayNeedReuseGPR(1024));
  EXPECT_TRUE(workGroupSizeMayNeedReuseGPR(1280));
  // 12288 / 1024 is 12, while 12288 / 1280 is rounded down to 9.
  EXPECT_EQ(getThreadGPRLimit(1024, false), 12u);
  EXPECT_EQ(getThreadGPRLimit(64, false), 48u);
  EXPECT_EQ(getThreadGPRLimit(1280, false), 9u);
  EXPECT_EQ(getThreadGPRLimit(1280, true), 24u);
}

TEST(Occupancy, ShadersChooseTheirWaveSize) {
  ASSERT_TRUE(initializeTargetFeaturesOnce(Chip));
  // Before is the mode set on the state and After the mode chosen from it. In the case with 640
  // items, each of the 2 processors has 6144 registers: 5 single waves on one leave 6144 / (5 *
  // 64) = 19 to a lane, but 3 double waves leave 6144 / (3 * 128) = 16, so a footprint of 17 fits
  // only single waves.
  struct {
    uint32_t Language, Shader;
    bool Newer; // Use the newer rules for the GL ES extension language.
    unsigned Footprint, WorkGroupSize;
    bool HasBarrier;
    WaveSizeMode Before, After;
  } const Cases[] = {
      // Kernels keep their wave size.
      {7, 7, false, 8, 0, false, Wavesize_Unknown, Wavesize_Unknown},
      // A quarter of the 96 registers still allows double waves.
      {15, 1, false, 0, 0, false, Wavesize_Unknown, Wavesize_Unknown},
      {15, 1, false, 24, 0, false, Wavesize_Unknown, Wavesize_Double},
      {15, 1, false, 25, 0, false, Wavesize_Double, Wavesize_Single},
      {15, 0, false, 4, 0, false, Wavesize_Unknown, Wavesize_Single},
      {15, 7, false, 4, 513, true, Wavesize_Single, Wavesize_Double},
      {15, 7, false, 4, 256, true, Wavesize_Unknown, Wavesize_Single},
      {15, 7, true, 24, 64, false, Wavesize_Unknown, Wavesize_Single},
      {15, 7, true, 24, 65, false, Wavesize_Unknown, Wavesize_Double},
      {15, 7, true, 24, 1025, true, Wavesize_Single, Wavesize_Double},
      // 10 single waves leave 19 registers to each lane, 5 double ones 16.
      {15, 7, true, 17, 640, true, Wavesize_Unknown, Wavesize_Single},
      {15, 1, true, 25, 0, false, Wavesize_Unknown, Wavesize_Single},
      // At full occupancy, with 8 waves, each lane has 12 registers.
      {8, 1, false, 12, 0, false, Wavesize_Double, Wavesize_Double},
      {8, 1, false, 13, 0, false, Wavesize_Double, Wavesize_Single},
      {11, 7, false, 12, 128, false, Wavesize_Unknown, Wavesize_Double},
      {11, 7, false, 13, 128, false, Wavesize_Unknown, Wavesize_Single},
      {11, 7, false, 13, 513, true, Wavesize_Unknown, Wavesize_Double},
  };
  for (const auto &C : Cases) {
    // The trace shows the index of the case, as the rows have no names.
    SCOPED_TRACE(&C - Cases);
    KGPUModuleState State;
    State.CompileOpts.Program.Language = llvm::LLVM_Language_Type(C.Language);
    State.CompileOpts.Program.Shader = llvm::LLVM_Shader_Type(C.Shader);
    State.CompileOpts.EnableBalancing = C.Newer;
    State.HasBarrier = C.HasBarrier;
    State.setWaveSizeMode(C.Before);
    State.setWorkGroupSize({C.WorkGroupSize, 1, 1});
    EXPECT_EQ(State.chooseWaveSize(C.Footprint), C.After);
  }
}

// With 28 registers, three single waves are resident, or one double wave, whose
// waits no other wave can hide.
TEST(Occupancy, PrefersSingleWavesThatHideWaits) {
  // Each processor has 6144 registers: 6144 / (28 * 64) is rounded down to 3 single waves and 6144
  // / (28 * 128) to 1 double wave.
  ASSERT_TRUE(initializeTargetFeaturesOnce(Chip));
  // The first pair is spelled out because the element type of the list is deduced from it; the
  // second can then be a plain braced list.
  for (const auto &[Waiting, Mode] :
       {std::make_pair(0, Wavesize_Double), {300, Wavesize_Single}}) {
    KGPUModuleState State;
    State.CompileOpts.Program.Language = llvm::Language_GLEX;
    State.CompileOpts.Program.Shader = llvm::Shader_Pixel;
    State.CompileOpts.EnableWavesizeSelection = true;
    // The cast is needed because an int variable may not narrow to double inside braces.
    State.setInstrStats(nullptr, {1200.0, double(Waiting)});
    EXPECT_EQ(State.chooseWaveSize(28), Mode);
  }
}
