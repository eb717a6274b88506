/*
 * Builds small IR modules that record a sub-group size, lets the correction run on them and reads
 * the size back from the module. Each case selects its chip first, since the correction depends on
 * the target features, which are shared between cases. The shader kind, the barrier and the
 * recorded size are spliced into the module's text, so the parser has to accept every combination.
 */
#include "CodeGen/State/SubGroupWaves.h"
#include "Chip/ModuleInfo.h"
#include "Chip/TargetFeatures.h"
#include "IR/KContext.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>

using namespace llvm;

// The recorded sub-group size is replaced with one that the hardware supports,
// for shaders with work-groups of 1024 and optional barriers.
TEST(SubGroupWaves, RecordsOfOtherSizesThanTheChipHasAreCorrected) {
  struct {
    uint32_t Chip;
    // Spliced in after "<i32 ", so it supplies the first two elements of the constant: the shader
    // type, then the language.
    const char *Kind;
    // With a barrier all waves of the group must be resident together. 1024 / 32 would be 32
    // waves, over the limit of 16, while 1024 / 64 is exactly 16.
    bool HasBarrier;
    unsigned Recorded, Size;
  } const Cases[] = {
      {0x06010000, "7, i32 15", false, 32, 32},
      {0x06010000, "7, i32 15", false, 128, 64},
      // At most 16 waves can be resident.
      {0x06010000, "7, i32 15", true, 32, 64},
      // Only pixel and compute shaders can have double waves.
      {0x06010000, "1, i32 15", false, 64, 64},
      {0x06010000, "0, i32 15", false, 64, 32},
      {0x07020000, "7, i32 15", false, 32, 64},
      {0x07020000, "7, i32 15", false, 128, 128},
      {0x44021400, "7, i32 15", false, 128, 64},
      {0x44021400, "7, i32 11", false, 128, 128},
  };
  for (const auto &C : Cases) {
    SCOPED_TRACE(&C - Cases);
    initializeTargetFeaturesOnce(C.Chip);
    // Declared before the module, which must be destroyed before its context.
    KContext Context;
    SMDiagnostic Error;
    const std::string Text =
        "@__kstr_gShaderLang = constant <4 x i32> <i32 " + std::string(C.Kind) +
        ", i32 0, i32 0>\n"
        "define void @main() {\n"
        "call void @llvm.opencl.reqd.work.group.size(i32 1024, i32 1, i32 "
        "1)\n" +
        (C.HasBarrier
             ? "call void @llvm.kgpu.work.group.barrier(i32 1, i32 1)\n"
             : "") +
        "ret void\n}\n"
        "declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)\n"
        "declare void @llvm.kgpu.work.group.barrier(i32, i32)\n"
        "!kgpu.subgroupsize = !{!0}\n!0 = !{i32 " +
        std::to_string(C.Recorded) + "}\n";
    const auto M = parseAssemblyString(Text, Error, Context);
    ASSERT_TRUE(M) << Error.getMessage().str();
    // Works on the module in place, so the query below sees the corrected record.
    KGPU::correctSubgroupSize(*M);
    unsigned Size;
    EXPECT_TRUE(KGPUModuleInfo::getSubgroupSize(*M, Size));
    EXPECT_EQ(Size, C.Size);
  }
}
