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

// Waves are sub-groups of the size that the driver has recorded.
TEST(DriverRecords, SizeOfSubGroups) {
  struct {
    uint32_t Chip;
    unsigned Size;
    bool IsDouble;
  } Cases[] = {{0x06010000, 32, false},
               {0x06010000, 64, true},
               {0x07020000, 64, false},
               {0x07020000, 128, true}};
  for (const auto &C : Cases) {
    const std::string Object = compile(C.Chip, "7, i32 15", R"(
@dst = external constant i32
define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 256, i32 1, i32 1)
  %l = call i32 @llvm.opencl.get.local.id(i32 0)
  %s = call i32 @llvm.kgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 %l)
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %to = inttoptr i32 %d to i32 addrspace(1)*
  %at = getelementptr i32, i32 addrspace(1)* %to, i32 %l
  store i32 %s, i32 addrspace(1)* %at
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare i32 @llvm.kgpu.subgroup.reduce.int.i32(i32, i32, i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
!kgpu.symbols.const = !{!0}
!0 = !{i32* @dst, i32 1, i32 1, i64 4503599627370496, i32 4}
!kgpu.subgroupsize = !{!1}
!1 = !{i32 )" + std::to_string(C.Size) + "}\n");
    const auto &Meta = getSection<KGPUShaderMetaData>(Object, SECT_METADATA)[0];
    EXPECT_EQ(bool(Meta.Flags & KGPUShaderMetaData::DoubleWave), C.IsDouble)
        << C.Size;
  }
}
