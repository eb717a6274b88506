#include "Arith/EFU.h"
#include "Arith/HalfFloat.h"
#include "gtest/gtest.h"
#include <cmath>
#include <random>

static float run(uint32_t Op, float X) {
  uint32_t Result = 0;
  EXPECT_TRUE(EFU::ks_efu(Op, llvm::bit_cast<uint32_t>(X), Result));
  return llvm::bit_cast<float>(Result);
}

TEST(EFU, SpecialOperands) {
  const float Inf = INFINITY, NaN = llvm::bit_cast<float>(0x7FC00000u);
  struct {
    uint32_t Op;
    float X, Want;
  } const Cases[] = {{EFU::Exp2, -126.0f, 0x1p-126f},
                     {EFU::Exp2, -126.5f, 0},
                     {EFU::Exp2, 128, Inf},
                     {EFU::Exp2, -0x1p-140f, 1},
                     {EFU::Exp2, -Inf, 0},
                     {EFU::Exp2, 5, 32},
                     {EFU::Rcp, 2, 0.5f},
                     {EFU::Rcp, 0x1p126f, 0x1p-126f},
                     {EFU::Rcp, 0x1.8p126f, 0},
                     {EFU::Rcp, -Inf, -0.0f},
                     {EFU::Rcp, -0x1p-140f, -Inf},
                     {EFU::Rsq, 4, 0.5f},
                     {EFU::Rsq, -1, NaN},
                     {EFU::Rsq, Inf, 0},
                     {EFU::Sqrt, 16, 4},
                     {EFU::Sqrt, -0.0f, -0.0f},
                     {EFU::Log2, 8, 3},
                     {EFU::Log2, 0.25f, -2},
                     {EFU::Log2, 1, 0},
                     {EFU::Log2, -0.0f, -Inf},
                     {EFU::Log2, -Inf, NaN},
                     {EFU::Sin, 0x1p-140f, 0},
                     {EFU::Sin, -0x1p-126f, -0x1p-126f},
                     {EFU::Sin, Inf, NaN},
                     {EFU::Cos, 0, 1},
                     {EFU::Cos, NAN, NaN},
                     {EFU::SinQuarterTurns, 1.5f, NaN},
                     {EFU::SinQuarterTurns, 1, 1}};
  for (const auto &C : Cases)
    EXPECT_EQ(llvm::bit_cast<uint32_t>(run(C.Op, C.X)),
              llvm::bit_cast<uint32_t>(C.Want))
        << C.Op << ' ' << C.X;

  uint32_t Result = 7;
  for (uint32_t Op : {8u, 12u, ~0u}) {
    EXPECT_FALSE(EFU::ks_efu(Op, 0, Result));
    EXPECT_EQ(Result, 7u);
  }
  EFU::ks_efu(EFU::Exp2Half, 0, Result);
  EXPECT_EQ(Result, 0x3C003C00u);
  EFU::ks_efu(EFU::RsqHalf, 0x3C00, Result);
  EXPECT_EQ(Result, 0x7C003C00u);
  EXPECT_EQ(EFU::log2h(0x4000), 0x3C00);
}

/// The error in ULPs of a format with \p Bits of significand.
static double ulps(double Got, double Want, int Bits, int SmallestExponent) {
  const int E = std::max(Want == 0 ? SmallestExponent : std::ilogb(Want),
                         SmallestExponent);
  return std::fabs(Got - Want) / std::ldexp(1, E - Bits + 1);
}

// Covers all exponents, with a million random significands. Sine and cosine are
// inaccurate near their zeros, so their absolute error is tested, as for
// OpenCL's native functions.
TEST(EFU, Accuracy) {
  struct {
    const char *Name;
    uint32_t Op;
    double (*Exact)(double);
    bool AgainstOne;
    int Low, High; // Exponents of the operands.
    double Limit;
  } const Functions[] = {
      {"rcp", EFU::Rcp, [](double X) { return 1 / X; }, false, -126, 125, 1.1},
      {"rsq", EFU::Rsq, [](double X) { return 1 / std::sqrt(X); }, false, -126,
       127, 1.6},
      {"sqrt", EFU::Sqrt, [](double X) { return std::sqrt(X); }, false, -126,
       127, 1.1},
      {"exp2", EFU::Exp2, [](double X) { return std::exp2(X); }, false, -126, 6,
       1.7},
      {"log2", EFU::Log2, [](double X) { return std::log2(X); }, false, -126,
       127, 2.9},
      {"sin", EFU::Sin, [](double X) { return std::sin(X); }, true, -126, 20,
       1.4},
      {"cos", EFU::Cos, [](double X) { return std::cos(X); }, true, -126, 20,
       1.4}};
  for (const auto &F : Functions) {
    std::mt19937 Random(7);
    double Worst = 0;
    float At = 0;
    for (int I = 0; I < 1000000; ++I) {
      const int E = F.Low + I % (F.High - F.Low + 1);
      const bool Negative = (F.Op == EFU::Rcp || F.Op >= EFU::Exp2) &&
                            F.Op != EFU::Sqrt && (Random() & 1);
      const float X = FPUtility::buildFp(Negative, E, Random());
      const float Got = run(F.Op, X);
      const double Want = F.Exact(X);
      ASSERT_FALSE(std::isnan(Got)) << F.Name << ' ' << X;
      if (std::fabs(Want) < 0x1p-126 || std::fabs(Want) >= 0x1p128) {
        ASSERT_TRUE(std::fabs(Got) <= 0x1p-126f || std::isinf(Got))
            << F.Name << X;
        continue;
      }
      const double Error = F.AgainstOne ? std::fabs(Got - Want) * 0x1p23
                                        : ulps(Got, Want, 24, -126);
      if (Error > Worst) {
        Worst = Error;
        At = X;
      }
    }
    std::printf("%-5s largest error %.2f ulp at %a\n", F.Name, Worst, At);
    EXPECT_LE(Worst, F.Limit) << F.Name;
  }
}

TEST(EFU, HalfAccuracy) {
  struct {
    const char *Name;
    uint16_t (*Run)(uint16_t);
    double (*Exact)(double);
    double Limit;
  } const Functions[] = {
      {"rsqh", EFU::rsqh, [](double X) { return 1 / std::sqrt(X); }, 1},
      {"log2h", EFU::log2h, [](double X) { return std::log2(X); }, 5},
      {"exp2h", EFU::exp2h, [](double X) { return std::exp2(X); }, 1.3}};
  for (const auto &F : Functions) {
    double Worst = 0;
    for (uint32_t Bits = 0x0400; Bits < 0xFC00; ++Bits) {
      const double X = kfloat16::fromBits(Bits).convToFloat();
      const double Want = F.Exact(X);
      if (!std::isfinite(X) || std::isnan(Want) || Want >= 65520 ||
          std::fabs(Want) < 0x1p-14 || !std::isfinite(Want))
        continue;
      const double Got = kfloat16::fromBits(F.Run(Bits)).convToFloat();
      const double Error = ulps(Got, Want, 11, -14);
      Worst = std::max(Worst, Error);
    }
    EXPECT_LE(Worst, F.Limit) << F.Name;
    std::printf("%-5s largest error %.2f ulp\n", F.Name, Worst);
  }
}
