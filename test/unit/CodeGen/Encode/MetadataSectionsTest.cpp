#include "CodeGen/Encode/EncodeContext.h"
#include "CodeGen/Encode/Sections/Sections.h"
#include "EncodeFixture.h"
#include "llvm/ADT/StringExtras.h"

using namespace llvm;

namespace {
struct MetadataSections : EncodeFixture {
  /// Writes all sections from the metadata in \p IR, and returns the words of
  /// one.
  std::vector<uint32_t> read(StringRef IR, KGPU_SECT_TYPE Type) {
    std::string Indented = "--- |\n";
    for (StringRef Line : split(IR, '\n'))
      Indented += ("  " + Line + "\n").str();
    parse(Indented + "...\n");
    KGPUEncodeContext Encoding(*TM, *M, Machine->getMMI());
    setResourceUsage(Encoding);
    setStatistics(Encoding);
    if (Encoding.Program.isNewGraphics())
      setStageMetaData(Encoding);
    const std::string &Bytes = Encoding.Object[Type].Bytes;
    const auto *Stored = reinterpret_cast<const KGPUObj::u32 *>(Bytes.data());
    return {Stored, Stored + Bytes.size() / sizeof(*Stored)};
  }
};
} // namespace

TEST_F(MetadataSections, DeclareWhatMeshesWrite) {
  parse("--- |\n"
        "  @__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 11, i32 0, "
        "i32 0>\n"
        "  !kgpu.ms.vert.attr = !{!0}\n"
        "  !0 = !{<8 x i32> <i32 0, i32 0, i32 2, i32 0, i32 5, i32 3, i32 9, "
        "i32 152>}\n...\n");
  KGPUEncodeContext Encoding(*TM, *M, Machine->getMMI());
  setSymbolTable(Encoding);
  const auto &Output = *reinterpret_cast<const KGPUSymbolRecord *>(
      Encoding.Object[SECT_DCL_OUTPUT].Bytes.data());
  EXPECT_STREQ(Output.Name, "$vpc[9]");
  EXPECT_EQ(Output.Descriptor, 1ull << 60 | 1ull << 58 | 9ull << 44 | 2);
  EXPECT_EQ(Output.RegIndex, 1u);
  EXPECT_EQ(Output.ComponentMap[1], 2u);
  EXPECT_EQ(Output.ComponentMap[2], KGPUSymbolRecord::UnusedComponent);
  EXPECT_EQ(Output.ComponentMask, 6u);
  EXPECT_EQ(Output.Usage, 152u);
}

TEST_F(MetadataSections, CopyWhatTheListsSay) {
  const struct {
    KGPU_SECT_TYPE Type;
    const char *IR;
    std::vector<uint32_t> Words;
  } Cases[] = {
      // Records that are too long, too short and empty.
      {SECT_CB_DYN_CACHE,
       "!kgpu_cbdyncachedata = !{!0, !1, !2}\n"
       "!0 = !{<4 x i32> <i32 1, i32 2, i32 3, i32 4>}\n"
       "!1 = !{<2 x i32> <i32 5, i32 6>}\n!2 = !{}",
       {1, 2, 3, 5, 6, 0, 0, 0, 0}},
      {SECT_CB_USAGE,
       "!kgpu_cbusagedata = !{!0}\n!0 = !{<2 x i32> <i32 7, i32 8>}",
       {7, 8}},
      // Merges adjacent ranges of a texture if the last word is the same.
      {SECT_SCREEN_COORD_TEX,
       "!kgpu.screen_coord_tex_usage = !{!0, !1, !2, !3}\n"
       "!0 = !{<4 x i32> <i32 1, i32 4, i32 2, i32 0>}\n"
       "!1 = !{<4 x i32> <i32 1, i32 0, i32 4, i32 0>}\n"
       "!2 = !{<4 x i32> <i32 1, i32 7, i32 1, i32 0>}\n"
       "!3 = !{<4 x i32> <i32 1, i32 0, i32 4, i32 9>}",
       {1, 0, 6, 0, 1, 7, 1, 0, 1, 0, 4, 9}},
      // One resource, however many instructions use it.
      {SECT_DESCRIPTOR_USAGE,
       "define void @f(i32* %p) {\n"
       "  store i32 0, i32* %p, !resource_usage !0\n"
       "  store i32 1, i32* %p, !resource_usage !0\n  ret void\n}\n"
       "!0 = !{!1}\n"
       "!1 = !{i32 10, i32 11, i32 12, i32 13, i32 14, i32 15, i32 16, i32 17}",
       {15, 10, 11, 13, 14, 16, 17}},
      {SECT_LONG_SYNC_LOCALITY,
       "!kgpu.long.sync.group.locality = !{!0, !1}\n"
       "!0 = !{i32 3}\n!1 = !{!\"none\"}",
       {1, 3, 0, 0}},
      {SECT_SHADER_STATS,
       "!kgpu.tex.sam.in.loop = !{!0, !0}\n"
       "!kgpu.tex.sam.in.loop.if.not.unroll = !{!1}\n"
       "!0 = !{i32 3}\n!1 = !{i32 7}",
       {0, 0, 0, 0, 0, ~0u, 6, 0, 0, 0}},
      {SECT_LOCALITY_STATS, "", {}},
      // A geometry stage of a graphics driver.
      {SECT_GS_METADATA,
       "@__kstr_gShaderLang = constant <4 x i32> <i32 2, i32 11, i32 0, i32 "
       "0>\n"
       "@__kstr_GSMetaInfo = internal constant <3 x i32> <i32 4, i32 5, i32 6>",
       {4, 5, 6, 0, 0, 0, 0, 0, 0, 0, 0}},
      {SECT_CONST_COLOR_OUTPUT,
       "!kgpu_const_color_output_data = !{!0}\n"
       "!0 = !{i32 2, float 1.0, float 0.0, float 0.5, float -1.0}",
       {2, 0x3F800000, 0, 0x3F000000, 0xBF800000}},
      // A mesh shader is a compute shader with a flag.
      {SECT_MS_VERTEX_ATTR,
       "!llvm.module.flags = !{!1}\n"
       "!kgpu.ms.vert.attr = !{!0, !0}\n"
       "!0 = !{<2 x i32> <i32 1, i32 2>}\n"
       "!1 = !{i32 1, !\"kgpu.mesh.shader\", i32 1}",
       {1, 2, 0, 0, 0, 0, 0, 0, 1, 2, 0, 0, 0, 0, 0, 0}},
      {SECT_MS_VERTEX_ATTR, "!kgpu.ms.vert.attr = !{!0}\n!0 = !{}", {}},
  };
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.IR);
    EXPECT_EQ(read(Case.IR, Case.Type), Case.Words);
  }
}
