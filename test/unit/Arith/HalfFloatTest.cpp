#include "Arith/HalfFloat.h"
#include "Arith/PavixALU.h"
#include "gtest/gtest.h"
#include <cmath>

static double valueOf(uint16_t Half) {
  const int E = Half >> 10 & 31, F = Half & 0x3FF;
  return E ? std::ldexp(1024 + F, E - 25) : std::ldexp(F, -24);
}

static uint16_t narrow(double Value, uint32_t Rounding, bool KeepDenormals) {
  return kfloat16(Rounding).convFromFloat(float(Value), KeepDenormals).bits;
}

TEST(HalfFloat, EveryHalfWidensExactlyAndComesBack) {
  for (uint32_t Bits = 0; Bits < 0x10000; ++Bits) {
    const kfloat16 Half = kfloat16::fromBits(Bits);
    const float Wide = Half.convToFloat();
    if ((Bits & 0x7FFF) > 0x7C00) {
      ASSERT_EQ(llvm::bit_cast<uint32_t>(Wide), 0x7FC00000u);
      continue;
    }
    if ((Bits & 0x7FFF) < 0x7C00)
      ASSERT_EQ(Wide, Bits & 0x8000 ? -valueOf(Bits) : valueOf(Bits)) << Bits;
    for (uint32_t Rounding = 0; Rounding < 6; ++Rounding) {
      ASSERT_EQ(narrow(Wide, Rounding, true), Bits);
      ASSERT_EQ(narrow(Wide, Rounding, false),
                Half.isDenormal() ? Bits & 0x8000 : Bits);
    }
  }
}

// Between every two adjacent halves, tests values just above the lower one,
// just below, at and just above the midpoint, and just below the upper one.
TEST(HalfFloat, RoundsBetweenEveryTwoNeighbours) {
  for (uint16_t Low = 1; Low < 0x7C00; ++Low) {
    const double A = valueOf(Low), B = Low == 0x7BFF ? 65536 : valueOf(Low + 1);
    const double Middle = (A + B) / 2, Step = (B - A) / 4096;
    const uint16_t High = Low + 1, Odd = Low & 1;
    struct {
      double X;
      uint16_t Nearest;
    } const Points[] = {{A + Step, Low},
                        {Middle - Step, Low},
                        {Middle, uint16_t(Low + Odd)},
                        {Middle + Step, High},
                        {B - Step, High}};
    for (const auto &P : Points) {
      ASSERT_EQ(narrow(P.X, RoundTowardZero, true), Low);
      ASSERT_EQ(narrow(P.X, RoundNearestEven, true), P.Nearest) << P.X;
      ASSERT_EQ(narrow(P.X, RoundTowardPositive, true), High);
      ASSERT_EQ(narrow(P.X, RoundTowardNegative, true), Low);
      ASSERT_EQ(narrow(P.X, RoundAwayFromZero, true), High);
      ASSERT_EQ(narrow(-P.X, RoundTowardZero, true), Low | 0x8000);
      ASSERT_EQ(narrow(-P.X, RoundTowardPositive, true), Low | 0x8000);
      ASSERT_EQ(narrow(-P.X, RoundTowardNegative, true), High | 0x8000);
    }
  }
}

TEST(HalfFloat, OverflowUnderflowAndNaN) {
  struct {
    double X;
    uint32_t Rounding;
    uint16_t Bits;
  } const Cases[] = {
      {1e6, 0, 0x7BFF},  {1e6, 1, 0x7C00},      {1e6, 2, 0x7C00},
      {1e6, 3, 0x7BFF},  {1e6, 4, 0x7C00},      {1e6, 5, 0x0000},
      {-1e6, 2, 0xFBFF}, {-1e6, 3, 0xFC00},     {-1e6, 5, 0x8000},
      {0x1p-25, 2, 0},   {-0x1p-25, 3, 0x8000}, {NAN, 1, 0x7E00},
      {-NAN, 1, 0x7E00}};
  for (const auto &C : Cases)
    EXPECT_EQ(narrow(C.X, C.Rounding, true), C.Bits)
        << C.X << ' ' << C.Rounding;
}
