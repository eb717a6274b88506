#include "Chip/ModuleInfo.h"
#include "Chip/TargetFeatures.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/LLVMContext.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>

using namespace llvm;
using Info = KGPUModuleInfo;

static std::unique_ptr<Module> parse(LLVMContext &C, StringRef Initializer) {
  SMDiagnostic Error;
  std::string Text = Initializer.empty()
                         ? ""
                         : ("@__kstr_gShaderLang = internal constant "
                            "<4 x i32> " +
                            Initializer)
                               .str();
  return parseAssemblyString(Text, Error, C);
}

TEST(ModuleInfo, KindOfModule) {
  LLVMContext C;
  struct {
    const char *Initializer;
    uint32_t Language, Shader;
    bool Kernel, GL, GLEX, DX9, DX11;
  } Cases[] = {
      {"<i32 7, i32 7, i32 0, i32 0>", 7, 7, 1, 0, 0, 0, 0},
      {"<i32 7, i32 15, i32 0, i32 0>", 15, 7, 0, 1, 1, 0, 0},
      {"<i32 1, i32 1, i32 0, i32 0>", 1, 1, 0, 1, 0, 0, 0},
      {"<i32 0, i32 3, i32 0, i32 0>", 3, 0, 0, 0, 0, 1, 0},
      {"<i32 4, i32 13, i32 0, i32 0>", 13, 4, 0, 0, 0, 0, 1},
      {"<i32 7, i32 14, i32 undef, i32 0>", 14, 7, 0, 0, 0, 0, 0},
      {"<i32 undef, i32 7, i32 0, i32 0>", 7, 13, 0, 0, 0, 0, 0},
      {"zeroinitializer", 16, 13, 0, 0, 0, 0, 0},
      {"", 16, 13, 0, 0, 0, 0, 0},
  };
  for (auto &Case : Cases) {
    SCOPED_TRACE(Case.Initializer);
    auto M = parse(C, Case.Initializer);
    ASSERT_TRUE(M);
    EXPECT_EQ(Info::getModuleLanguage(*M), Case.Language);
    EXPECT_EQ(Info::getModuleShaderType(*M), Case.Shader);
    EXPECT_EQ(Info::isModuleCLKernel(*M), Case.Kernel);
    EXPECT_EQ(Info::isModuleGLShader(*M), Case.GL);
    EXPECT_EQ(ProgramKind(*M).isGLEX(), Case.GLEX);
    EXPECT_EQ(ProgramKind(*M).isDX9(), Case.DX9);
    EXPECT_EQ(Info::isModuleDX11Shader(*M), Case.DX11);
  }
}

TEST(ModuleInfo, SubgroupSize) {
  LLVMContext C;
  SMDiagnostic Error;
  struct {
    uint32_t Chip;
    const char *Text;
    bool IsKnown;
    unsigned Size;
  } Cases[] = {
      // A chip without a fixed size: its subgroups have 32 or 64 lanes.
      {0x06010000, "", false, 64},
      {0x06010000, "!kgpu.subgroupsize_log2 = !{!0} !0 = !{i32 6}", true, 64},
      {0x06010000,
       "!kgpu.subgroupsize = !{!0} !0 = !{i32 128} "
       "!kgpu.subgroupsize_log2 = !{!1} !1 = !{i32 5}",
       true, 128},
      // The chip has a fixed size, which overrides the metadata.
      {0x44021400, "!kgpu.subgroupsize = !{!0} !0 = !{i32 128}", true, 64},
  };
  for (auto &Case : Cases) {
    SCOPED_TRACE(Case.Text);
    initializeTargetFeaturesOnce(Case.Chip);
    unsigned Size = 0;
    auto M = parseAssemblyString(Case.Text, Error, C);
    EXPECT_EQ(Info::getSubgroupSize(*M, Size), Case.IsKnown);
    EXPECT_EQ(Size, Case.Size);
  }
}
