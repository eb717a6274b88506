/*
 * Checks which compile options setPrePipelineCompileOptions derives from a module and the back-end
 * options. Tests build a small module as IR text through parse, which also starts Opts afresh,
 * then run the derivation and look at Opts. Options is not touched by parse and keeps its entries
 * between derivations of one test unless the test replaces them. The chip features are shared
 * state outside the fixture and have to be set before the derivation.
 */
#include "CodeGen/State/CompileOptions.h"
#include "Chip/TargetFeatures.h"
#include "Driver/Options/CompileOptionDerivation.h"
#include "IR/KContext.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include "llvm/Support/raw_ostream.h"
#include "gtest/gtest.h"

using namespace llvm;

namespace {

struct CompileOptionsTest : testing::Test {
  static constexpr E_KGPU_ASICCHIPID Chip = 0x44021400;
  // gtest builds a new fixture per test, so Chip is requested again after a test that used other
  // chips.
  CompileOptionsTest() { initializeTargetFeaturesOnce(Chip); }

  /// A module of that kind with one function of this body and more text.
  void parse(unsigned ShaderType, unsigned Language, std::string Body,
             StringRef Rest = "", StringRef Name = "main") {
    // The type and the language are the first two elements of the vector. A body must end with a
    // line break, since the return follows it directly; an empty one leaves just the return.
    std::string Text =
        ("@__kstr_gShaderLang = constant <4 x i32> <i32 " + Twine(ShaderType) +
         ", i32 " + Twine(Language) + ", i32 0, i32 0>\ndefine void @" + Name +
         "(i32 %x, i16 %h, i1 %c) {\n" + Body + "ret void }\n" + Rest)
            .str();
    SMDiagnostic Error;
    M = parseAssemblyString(Text, Error, Context);
    // A failure leaves parse here, before M is dereferenced.
    ASSERT_TRUE(M) << Error.getMessage().str();
    Opts = KGPU::CompileOptions();
    Opts.init(*M, Chip);
  }

  static std::string repeat(unsigned Count, StringRef Instruction) {
    std::string Text;
    while (Count--)
      Text += Instruction.str() + "\n";
    return Text;
  }

  // Has to be declared before M: members are destroyed in reverse order, and a module must not
  // outlive its context.
  KContext Context;
  std::unique_ptr<Module> M;
  KGPU::CompileOptions Opts;
  BackEndOptions Options;
};

TEST_F(CompileOptionsTest, KernelsShareHalfAndFullRegistersWhereItPays) {
  // The function type must match the signature that parse writes, and @k the name that Derive
  // passes.
  const StringRef Kernel = "!opencl.kernels = !{!0}\n"
                           "!0 = !{void (i32, i16, i1)* @k}";
  auto Derive = [&](unsigned Half, unsigned Full) {
    parse(Shader_Kernel, Language_OpenCL,
          repeat(Half, "add i16 %h, 1") + repeat(Full, "add i32 %x, 1"), Kernel,
          "k");
    Options = BackEndOptions();
    setPrePipelineCompileOptions(*M, Options, Opts);
    return Opts.EnableSinglePool;
  };
  EXPECT_TRUE(Derive(40, 20));
  EXPECT_FALSE(Derive(40, 5));
  EXPECT_FALSE(Opts.ForceSinglePool);
  // The module is still that of Derive(40, 5), which did not share registers; mode 3 overrides
  // this.
  Options[OPT_SINGLE_POOL_MODE] = 3;
  setPrePipelineCompileOptions(*M, Options, Opts);
  EXPECT_TRUE(Opts.EnableSinglePool && Opts.ForceSinglePool);
}

TEST_F(CompileOptionsTest, ShortShadersTakeTheShortPipeline) {
  auto Derive = [&](unsigned Language, std::string Body, StringRef Rest = "") {
    parse(Shader_Vertex, Language, std::move(Body), Rest);
    Options = BackEndOptions();
    setPrePipelineCompileOptions(*M, Options, Opts);
    return Opts.SimplifiedPipeline;
  };
  constexpr unsigned DX11 = 8;
  // The return comes on top, so 207 additions make 208 instructions, and 49 make 50 below.
  EXPECT_TRUE(Derive(Language_GLEX, repeat(207, "add i32 %x, 1")));
  EXPECT_FALSE(Derive(Language_GLEX, repeat(208, "add i32 %x, 1")));
  EXPECT_TRUE(Derive(DX11, repeat(49, "add i32 %x, 1")));
  EXPECT_FALSE(Derive(DX11, repeat(50, "add i32 %x, 1")));
  // A second block, an alloca or the named metadata is enough to rule out the short pipeline,
  // however few the instructions.
  EXPECT_FALSE(Derive(Language_GLEX, "br label %next\nnext:\n"));
  EXPECT_FALSE(Derive(Language_GLEX, "alloca i32\n"));
  EXPECT_FALSE(Derive(Language_GLEX, "",
                      "!disable_simplified_pipeline = !{!0}\n!0 = !{}"));
}

// Values of matrix operations are used as half and as full registers.
TEST_F(CompileOptionsTest, ShadersWithMatricesShareHalfAndFullRegisters) {
  for (const StringRef Mark : {"", "!kgpu.has.coop.mat = !{}"}) {
    parse(Shader_Kernel, Language_GLEX, "", Mark);
    setPrePipelineCompileOptions(*M, Options, Opts);
    EXPECT_EQ(Opts.EnableSinglePool, !Mark.empty());
  }
}

TEST_F(CompileOptionsTest, Option20JoinsInstructionsInFrontOfTheAllocator) {
  for (const bool IsSet : {false, true}) {
    parse(Shader_Kernel, Language_GLEX, "");
    Options[OPT_PRE_RA_COMBINER] = IsSet;
    setPrePipelineCompileOptions(*M, Options, Opts);
    EXPECT_EQ(Opts.DisablePreRACombiner, !IsSet);
  }
}

// With more registers, the hardware would halve the sub-groups. Shaders that
// don't depend on the size can run with either.
TEST_F(CompileOptionsTest, RecordedSubGroupsDecideOnWavesAndRegisters) {
  struct {
    E_KGPU_ASICCHIPID Chip;
    unsigned Lanes;
    const char *Call;
    KGPU::WaveSizeMode Waves;
    unsigned Registers;
  } Cases[] = {
      {0x06020000, 64, "i32 @llvm.kgpu.get.fiber.id()", KGPU::Wavesize_Double,
       32},
      {0x06020000, 32, "i1 @llvm.kgpu.getone()", KGPU::Wavesize_Single, 0},
      {0x06010000, 64, "i1 @llvm.kgpu.subgroup.getone()", KGPU::Wavesize_Double,
       0},
      {0x06020000, 64, "void @llvm.kgpu.terminate.invocation()",
       KGPU::Wavesize_Unknown, 0},
      {0x44021400, 128, "i32 @llvm.kgpu.get.fiber.id()", KGPU::Wavesize_Unknown,
       0}};
  for (const auto &C : Cases) {
    initializeTargetFeaturesOnce(C.Chip);
    // The callees have no parameters, so the same text serves for the call and the declaration.
    parse(Shader_Kernel, Language_GLEX, "call " + std::string(C.Call) + "\n",
          ("declare " + Twine(C.Call) +
           "\n!kgpu.subgroupsize = !{!0}\n!0 = !{i32 " + Twine(C.Lanes) + "}")
              .str());
    setPrePipelineCompileOptions(*M, Options, Opts);
    EXPECT_EQ(Opts.SubGroupWaves, C.Waves) << C.Call;
    EXPECT_EQ(Opts.RegisterFootprint, C.Registers) << C.Call;
  }
}

TEST_F(CompileOptionsTest, TooSmallFootprintIsReportedOnce) {
  std::string Text;
  raw_string_ostream Log(Text);
  parse(Shader_Kernel, Language_OpenCL, "");
  Options.Log = &Log;
  Options[OPT_REGISTER_FOOTPRINT] = 5;
  // Opts is not reset between the rounds, and the comparison with the complete log shows that the
  // second adds no warning.
  for (int Round = 0; Round != 2; ++Round)
    setPrePipelineCompileOptions(*M, Options, Opts);
  EXPECT_EQ(Log.str(),
            "llclib: Warning: Minimum Register footprint expected is 8 got 5 - "
            "compiling with default footprint!\n");
  // 0 stands for the default footprint that the warning announces.
  EXPECT_EQ(Opts.RegisterFootprint, 0u);
}

} // namespace
