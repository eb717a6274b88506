#include "Arith/PavixALU.h"
#include "gtest/gtest.h"
#include <cfenv>
#include <cmath>
#include <random>

using namespace PavixALU;

static uint32_t bits(float X) { return llvm::bit_cast<uint32_t>(X); }
static kfloat16 half(uint16_t Bits) { return kfloat16::fromBits(Bits); }

TEST(PavixALU, ZerosAndNaNs) {
  const float Inf = INFINITY;
  struct {
    float Got, Want;
  } const Cases[] = {
      {sign_f32(-0.0f), -0.0f},
      {sign_f32(-NAN), 0.0f},
      {clamp_f32(-0.0f, true), 0.0f},
      {clamp_f32(NAN, true), 0.0f},
      {clamp_f32(2.5f, true), 1.0f},
      {clamp_f32(2.5f, false), 2.5f},
      {trunc_f32(-0.5f, false), -0.0f},
      {rndaz_f32(2.5f, false), 3.0f},
      {rndaz_f32(-2.5f, false), -3.0f},
      {rndne_f32(2.5f, false), 2.0f},
      {rndne_f32(3.5f, false), 4.0f},
      {rndne_f32(0.49999997f, false), 0.0f},
      {rndne_f32(-0.4f, false), -0.0f},
      {rndne_f32(-Inf, false), -Inf},
      {rcp_f32(-0.0f, false), -Inf},
      {rcp_f32(-0.0f, true), 0.0f},
      {rcp_f32(0.0f, true), 1.0f},
      {rsq_f32(-0.0f, false), -Inf},
      {rsq_f32(-1.0f, true), 0.0f},
      {klog2_f32(-0.0f, false), -Inf},
      {trunc_f32(-NAN, false), llvm::bit_cast<float>(0x7FC00000u)}};
  for (const auto &C : Cases)
    EXPECT_EQ(bits(C.Got), bits(C.Want)) << &C - Cases;

  EXPECT_EQ(rcp_f16(half(1), false).bits, 0x7BFF);
  EXPECT_EQ(rcp_f16(half(0), false).bits, 0x7C00);
  EXPECT_EQ(sign_f16(half(0xFC00)).bits, 0xBC00);
  EXPECT_EQ(sign_f16(half(0xFE00)).bits, 0);
  EXPECT_EQ(clamp_f16(half(0x0001), true).bits, 0x0001);
  EXPECT_EQ(clamp_f16(half(0x8001), true).bits, 0);
}

TEST(PavixALU, FloatToInteger) {
  EXPECT_EQ(f32_2_s32(2147483520.0f, false, 0), 2147483520);
  EXPECT_EQ(f32_2_s32(0x1p31f, false, 0), INT32_MAX);
  EXPECT_EQ(f32_2_s32(-0x1p31f, false, 0), INT32_MIN);
  EXPECT_EQ(f32_2_s32(-NAN, false, 0), 0);
  EXPECT_EQ(f32_2_s32(-0.5f, false, RoundTowardPositive), 0);
  EXPECT_EQ(f32_2_s32(8388609.0f, false, RoundNearestEven), 8388609);
  EXPECT_EQ(uint32_t(f32_2_s32(1.5f, false, 7)), 0xCDCDCDCD);
  EXPECT_EQ(f32_2_u32(-5.0f, false, 0), 0u);
  EXPECT_EQ(f32_2_u32(3e9f, false, 0), 3000000000u);
  EXPECT_EQ(f32_2_u32(1e10f, false, 0), UINT32_MAX);
  EXPECT_EQ(f16_2_s16(half(0xFC00), false, 0), -32768);
  EXPECT_EQ(f16_2_s16(half(0x7C00), false, 0), 32767);
  EXPECT_EQ(f16_2_s16(half(0x3E00), false, 7), -32768);
  EXPECT_EQ(f16_2_u16(half(0x3E00), false, 7), 65535);
  EXPECT_EQ(f16_2_u16(half(0xC000), false, 0), 0);
}

// Compares with the conversions of the host in each rounding mode.
TEST(PavixALU, IntegerToFloat) {
  const int Modes[] = {FE_TOWARDZERO, FE_TONEAREST, FE_UPWARD, FE_DOWNWARD};
  std::mt19937 Random(1);
  for (int I = 0; I < 200000; ++I) {
    const uint32_t X =
        I < 64 ? (1u << I / 2) - (I & 1) : Random() >> Random() % 32;
    for (int Rounding = 0; Rounding < 4; ++Rounding) {
      std::fesetround(Modes[Rounding]);
      volatile int32_t Signed = X;
      volatile int64_t Unsigned = X;
      const float FromSigned = Signed, FromUnsigned = Unsigned;
      std::fesetround(FE_TONEAREST);
      ASSERT_EQ(s32_2_f32(X, false, Rounding), FromSigned) << X;
      if (Rounding != RoundTowardNegative)
        ASSERT_EQ(u32_2_f32(X, false, Rounding), FromUnsigned) << X;
    }
  }
  EXPECT_EQ(s32_2_f32(INT32_MIN, false, 1), -0x1p31f);
}

TEST(PavixALU, IntegerToHalf) {
  struct {
    uint16_t Got, Want;
  } const Cases[] = {{u32_2_f16(65519, false, 1).bits, 0x7BFF},
                     {u32_2_f16(65520, false, 1).bits, 0x7C00},
                     {u32_2_f16(65505, false, 2).bits, 0x7C00},
                     {u32_2_f16(70000, false, 9).bits, 0x0000},
                     {u32_2_f16(65505, false, 9).bits, 0x0000},
                     {s32_2_f16(-70000, false, 9).bits, 0x8000},
                     {s32_2_f16(INT32_MIN, false, 3).bits, 0xFC00},
                     {u16_2_f16(2049, false, 1).bits, 0x6800},
                     {u16_2_f16(2049, false, 2).bits, 0x6801},
                     {u16_2_f16(2049, false, 4).bits, 0x6800},
                     {s16_2_f16(-2049, false, 3).bits, 0xE801}};
  for (const auto &C : Cases)
    EXPECT_EQ(C.Got, C.Want) << &C - Cases;
}

TEST(PavixALU, IntegerToInteger) {
  EXPECT_EQ(u32_2_s32(0x80000000, true, 0), INT32_MAX);
  EXPECT_EQ(u32_2_s32(0x80000000, false, 0), INT32_MIN);
  EXPECT_EQ(s32_2_u16(-5, false, 0), 0xFFFB);
  EXPECT_EQ(s32_2_u16(-5, true, 0), 0);
  EXPECT_EQ(s16_2_u32(-1, false, 0), 0xFFFFFFFFu);
  EXPECT_EQ(u16_2_s16(0x9000, true, 0), 0x7FFF);
}

TEST(PavixALU, Compares) {
  EXPECT_TRUE(Mk3::cmps_f32(NAN, 1, false, Mk3::NotEqual, false));
  EXPECT_FALSE(Mk3::cmps_f32(NAN, 1, true, Mk3::NotEqual, false));
  EXPECT_FALSE(Mk3::cmps_f32(NAN, 1, false, Mk3::LessEqual, false));
  EXPECT_TRUE(Mk3::cmps_f32(0x1p-149f, -0.0f, false, Mk3::Equal, true));
  EXPECT_FALSE(Mk3::cmps_f32(0x1p-149f, -0.0f, false, Mk3::Equal, false));
}
