//===- DriverRecordsTest.cpp - What drivers read as they have written it --===//

#include "Chip/TargetFeatures.h"
#include "Shader.h"
#include <gtest/gtest.h>

using model::getSection;

static constexpr uint32_t ChipsOfEachGeneration[] = {0x06010000, 0x07020000,
                                                     0x44021400};

/// A module whose shader type and language are \p Kind, as in "0, i32 15".
static std::string compile(uint32_t Chip, const std::string &Kind,
                           const std::string &Text, bool IsWide = false) {
  EXPECT_TRUE(initializeTargetFeaturesOnce(Chip));
  std::string Module =
      "target datalayout = \"e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-"
      "i16:16:16-n8:16:32\"\ntarget triple = \"kgpu\"\n"
      "@__kstr_gShaderLang = constant <4 x i32> <i32 " +
      Kind + ", i32 0, i32 0>\n" + Text;
  std::string Object;
  EXPECT_EQ(model::Shader::compile(
                IsWide ? model::Shader::widen(Module) : Module, Chip, Object),
            "");
  return Object;
}

TEST(DriverRecords, TellTheWidthOfPointers) {
  for (const uint32_t Chip : ChipsOfEachGeneration)
    for (const bool IsWide : {false, true}) {
      const std::string Object = compile(
          Chip, "7, i32 15", "define void @main() { ret void }\n", IsWide);
      ASSERT_FALSE(Object.empty());
      EXPECT_EQ(reinterpret_cast<const KGPUObjHeader *>(Object.data())->Flags,
                IsWide ? KGPUObjHeader::Device64Bit | KGPUObjHeader::App64Bit
                       : unsigned(KGPUObjHeader::App32Bit));
    }
}
