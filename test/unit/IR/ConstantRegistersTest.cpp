/*
 * Checks the number of reserved constant registers, taken either from a module setting or from its
 * constant symbols, and the limit read from metadata.
 */
#include "IR/ConstantRegisters.h"
#include "Parse.h"

using namespace llvm;

TEST(ConstantRegisters, KernelsAndShaders) {
  // In the last case the places carry the bit 2^52. The furthest constant is at 8 with size 4, so
  // 12 are reserved; 100 lacks the bit, and kind 8 doesn't count.
  const struct {
    const char *Text;
    unsigned BySetting, BySymbols;
  } Cases[] = {
      {"", 32, 0},
      {"@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>",
       0, 0},
      {"!kgpu.constant_store.reserved = !{!0} !0 = !{i32 48}", 48, 0},
      // Two constants that have a place, one that has none, and an input.
      {R"(!kgpu.symbols.const = !{!0, !1, !2, !3}
          !0 = !{null, i32 1, i32 4, i64 4503599627370504}
          !1 = !{null, i32 7, i32 4, i64 4503599627370496}
          !2 = !{null, i32 1, i32 4, i64 100}
          !3 = !{null, i32 8, i32 4, i64 4503599627370596})",
       32, 12},
  };
  for (auto &Case : Cases) {
    SCOPED_TRACE(Case.Text);
    KContext C;
    auto M = parse(C, Case.Text);
    EXPECT_EQ(KGPU::getReservedConstRegInScalar(*M, true), Case.BySetting);
    EXPECT_EQ(KGPU::getReservedConstRegInScalar(*M, false), Case.BySymbols);
  }
  KContext C;
  // Without the metadata the limit is 0.
  EXPECT_EQ(KGPU::getConstRegLimitInVec4(*parse(C, "")), 0u);
  EXPECT_EQ(KGPU::getConstRegLimitInVec4(
                *parse(C, "!kgpu.constant_store.limits = !{!0} !0 = !{i32 9}")),
            9u);
}
