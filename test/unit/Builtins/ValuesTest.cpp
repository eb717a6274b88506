// Results of built-in functions for constant arguments, which are folded with
// the GPU's arithmetic.

#include "Builtins/BuiltinLowering.h"
#include "Chip/TargetFeatures.h"
#include "Chip/TargetTriple.h"
#include "FrontEnd/FrontEnd.h"
#include "IR/Intrinsics/IRVerifier.h"
#include "IR/KContext.h"
#include "Transforms/Scalar/ScalarPasses.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm/Transforms/InstCombine/InstCombine.h"
#include "llvm/Transforms/Scalar.h"
#include "gtest/gtest.h"

using namespace llvm;

/// Each text is a condition in OpenCL C that must fold to true.
static void check(ArrayRef<const char *> Conditions) {
  std::string Source = "#pragma OPENCL EXTENSION cl_khr_fp16 : enable\n"
                       "#define SAME(A, B) all((A) == (B))\n";
  for (unsigned I = 0; I != Conditions.size(); ++I)
    Source += "int f" + std::to_string(I) + "(void) { return !!(" +
              Conditions[I] + "); }\n";

  initializeTargetFeaturesOnce(0x44021400);
  clang::FrontEndOptions Options;
  Options.Triple = GetNormalizedTripleStr(0x44021400, 1);
  Options.LanguageVersion = 200;
  KContext Context;
  Context.setTargetData(Options.Triple, false);
  clang::FrontEnd FrontEnd(Options, Context, errs());
  auto M = FrontEnd.compile({Source, "values.cl"});
  ASSERT_TRUE(M);
  KGPU::lowerBuiltins(*M, {});
  ASSERT_FALSE(KGPU::verifyModule(*M, &errs()));

  legacy::PassManager Passes;
  Passes.add(createSROAPass());
  for (unsigned Round = 0; Round != 4; ++Round) {
    Passes.add(createFoldIntrinsicsPass());
    Passes.add(createInstructionCombiningPass());
  }
  Passes.add(createCFGSimplificationPass());
  Passes.run(*M);
  for (unsigned I = 0; I != Conditions.size(); ++I) {
    const Function *F = M->getFunction("f" + std::to_string(I));
    const auto *Return = cast<ReturnInst>(F->back().getTerminator());
    const auto *Value = dyn_cast<ConstantInt>(Return->getReturnValue());
    std::string Text;
    raw_string_ostream(Text) << *F;
    EXPECT_TRUE(Value && Value->isOne()) << Conditions[I] << Text;
  }
}

TEST(Values, Integers) {
  check({
      "add_sat((char)100, (char)100) == 127",
      "add_sat((uchar)200, (uchar)100) == 255",
      "SAME(add_sat((short2)(32767, -5), (short2)(1, 3)), (short2)(32767, -2))",
      "add_sat(INT_MIN, -1) == INT_MIN",
      "SAME(add_sat((long2)(LONG_MIN, LONG_MAX), (long2)(LONG_MIN, 1)),"
      " (long2)(LONG_MIN, LONG_MAX))",
      "add_sat(ULONG_MAX, 1ul) == ULONG_MAX",
      "sub_sat((char)-100, (char)100) == -128",
      "sub_sat(3u, 5u) == 0",
      "SAME(sub_sat((long2)(LONG_MIN, LONG_MAX), (long2)(1, -1)),"
      " (long2)(LONG_MIN, LONG_MAX))",
      "hadd((char)-1, (char)-2) == -2",
      "hadd((uchar)255, (uchar)254) == 254",
      "hadd(-1l, -2l) == -2",
      "rhadd((char)-1, (char)-2) == -1",
      "rhadd(UINT_MAX, UINT_MAX) == UINT_MAX",
      "mul_hi((char)-128, (char)2) == -1",
      "mul_hi((ushort)65535, (ushort)65535) == 65534",
      "SAME(mul_hi((int2)(-2, INT_MAX), (int2)(3, 4)), (int2)(-1, 1))",
      "mad_hi(1 << 30, 8, 5) == 7",
      "mad_sat((char)127, (char)2, (char)-128) == 126",
      "mad_sat((short)-300, (short)300, (short)0) == SHRT_MIN",
      "mad_sat(INT_MAX, 2, INT_MIN) == INT_MAX - 1",
      "mad_sat(INT_MIN, INT_MIN, -1) == INT_MAX",
      "mad_sat(INT_MAX, INT_MIN, INT_MAX) == INT_MIN",
      "mad_sat(UINT_MAX, 1u, 1u) == UINT_MAX",
      "abs(INT_MIN) == 0x80000000u && abs((char)-5) == 5 && abs(-7l) == 7",
      "abs_diff(INT_MIN, INT_MAX) == UINT_MAX",
      "abs_diff((uchar)3, (uchar)250) == 247",
      "clz((uchar)1) == 7 && clz(0) == 32",
      "ctz(8u) == 3 && popcount(0xF0F0ul) == 8",
      "rotate((uchar)0x81, (uchar)9) == 3 && rotate(1u, 32u) == 1",
      "upsample((char)-1, (uchar)2) == -254",
      "upsample(1u, 2u) == 0x100000002ul",
      "mul24(-3, 5) == -15",
      "SAME(clamp((int3)(-5, 3, 9), 0, 5), (int3)(0, 3, 5))",
      "max((char)-3, (char)4) == 4 && min(-3l, 4l) == -3",
      "SAME(max((uchar4)(1, 200, 3, 4), (uchar)5), (uchar4)(5, 200, 5, 5))",
  });
}

TEST(Values, Floats) {
  check({
      "clamp(1.5f, 0.0f, 1.0f) == 1 && clamp(-1.5f, -1.0f, 1.0f) == -1",
      "fmax(1.0f, NAN) == 1 && fmin(NAN, 2.0f) == 2",
      "SAME(fmax((float2)(1, 5), 3.0f), (float2)(3, 5))",
      "rint(2.5f) == 2 && round(2.5f) == 3 && trunc(-2.5f) == -2",
      "floor(-0.5f) == -1 && ceil(0.5f) == 1 && sign(-3.0f) == -1",
      "fabs(-2.0f) == 2 && sqrt(16.0f) == 4 && rsqrt(0.25f) == 2",
      "mix(1.0f, 3.0f, 0.5f) == 2 && step(2.0f, 1.0f) == 0",
      "SAME(step(2.0f, (float2)(1, 2)), (float2)(0, 1))",
      "smoothstep(0.0f, 2.0f, 1.0f) == 0.5f",
      "dot((float3)(1, 2, 3), (float3)(4, 5, 6)) == 32",
      "SAME(cross((float4)(1, 0, 0, 7), (float4)(0, 1, 0, 7)),"
      " (float4)(0, 0, 1, 0))",
      "fast_length((float2)(3, 4)) == 5",
      "copysign(3.0f, -0.0f) == -3 && fdim(3.0f, 1.0f) == 2",
      "fdim(1.0f, 3.0f) == 0 && isnan(fdim(NAN, 1.0f))",
      "maxmag(-3.0f, 2.0f) == -3 && minmag(-3.0f, 2.0f) == 2",
      "as_uint(nan(5u)) == 0x7fc00005",
      "native_exp2(3.0f) == 8 && native_recip(4.0f) == 0.25f",
  });
}

TEST(Values, Relations) {
  check({
      "isequal(1.0f, 1.0f) == 1 && isnotequal(NAN, NAN) == 1",
      "SAME(isless((float2)(1, 2), (float2)(2, 1)), (int2)(-1, 0))",
      "SAME(isnan((half2)(NAN, 1)), (short2)(-1, 0))",
      "isfinite(INFINITY) == 0 && isinf(-INFINITY) == 1 && isfinite(NAN) == 0",
      "isnormal(1.0f) && !isnormal(0.0f) && !isnormal(INFINITY)",
      "signbit(-0.0f) == 1 && signbit((float2)(-1, 1)).x == -1",
      "islessgreater(1.0f, NAN) == 0 && isunordered(1.0f, NAN) == 1",
      "any((int3)(0, 0, -1)) == 1 && any(1) == 0",
      "all((char16)(-1)) == 1 && all((char4)(-1, -1, 1, -1)) == 0",
      "select(1, 2, 1) == 2 && select(1.0f, 2.0f, 0) == 1",
      "SAME(select((int2)(1, 2), (int2)(3, 4), (int2)(-1, 1)), (int2)(3, 2))",
      "bitselect(0x00ff, 0x1234, 0x0ff0) == 0x023f",
      "bitselect(1.0f, 2.0f, as_float(-1)) == 2",
  });
}

TEST(Values, Conversions) {
  check({
      "convert_char_sat(300) == 127 && convert_uchar_sat(-5) == 0",
      "convert_uint_sat(-1l) == 0 && convert_int_sat(ULONG_MAX) == INT_MAX",
      "convert_char_sat((uchar)200) == 127 && convert_ulong_sat(-1) == 0",
      "convert_int(-2.7f) == -2 && convert_int_rte(2.5f) == 2",
      "convert_int_rtp(2.1f) == 3 && convert_int_rtn(-2.1f) == -3",
      "convert_long_sat(-1e30f) == LONG_MIN && convert_ulong_sat(NAN) == 0",
      "convert_ulong_sat(1e30f) == ULONG_MAX && convert_long_sat(5.5f) == 5",
      "convert_float(16777217) == 16777216.0f",
      "convert_float_rtp(16777217) == 16777218.0f",
      "convert_float_rtz(-16777219) == -16777218.0f",
      "convert_float_rtn(16777219l) == 16777218.0f",
      "convert_float_rtp(16777217l) == 16777218.0f",
      "convert_float_rtp(-16777219l) == -16777218.0f",
      "convert_float_rtn(-16777217l) == -16777218.0f",
      "convert_float_rtz(LONG_MAX) == 9223371487098961920.0f",
      "convert_float_rtp(ULONG_MAX) == 18446744073709551616.0f",
      "SAME(convert_short4((char4)(-1, 2, 3, 4)), (short4)(-1, 2, 3, 4))",
      "as_int((char4)(1, 2, 3, 4)) == 0x04030201",
      "SAME(as_uchar4(0x04030201), (uchar4)(1, 2, 3, 4))",
      "SAME(as_int3((float3)(1, 2, 3)), (int3)(0x3f800000, 0x40000000,"
      " 0x40400000))",
      "SAME(as_short4((float2)(1, 2)), (short4)(0, 0x3f80, 0, 0x4000))",
  });
}

TEST(Values, Vectors) {
  check({
      "SAME(shuffle((int4)(1, 2, 3, 4), (uint2)(3, 6)), (int2)(4, 3))",
      "SAME(shuffle2((char2)(1, 2), (char2)(3, 4), (uchar4)(3, 2, 1, 0)),"
      " (char4)(4, 3, 2, 1))",
      "({ float a[7] = {0, 1, 2, 3, 4, 5, 6}; float3 v = vload3(1, a + 1);"
      " v.x == 4 && v.z == 6; })",
      "({ short a[4] = {0}; vstore2((short2)(5, 6), 1, a);"
      " a[1] == 0 && a[2] == 5 && a[3] == 6; })",
      "({ half a[8]; vstorea_half3((float3)(1, 2, 3), 1, a);"
      " vload_half(6, a) == 3 && vloada_half3(1, a).y == 2; })",
      "({ half a[1]; vstore_half_rtp(1.0001f, 0, a); a[0] > 1; })",
      "({ half a[1]; vstore_half_rtz(1.0009f, 0, a); a[0] == 1; })",
  });
}
