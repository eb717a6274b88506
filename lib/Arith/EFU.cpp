//===- EFU.cpp - Emulate the special-function unit ------------------------===//
//
// Names in the single-precision functions: E and M are the unbiased exponent
// and the 24-bit significand of an operand. T is the part of the argument below
// the bits that select a row of the table. An accumulator contains a
// significand or fraction in its upper 24 bits.
//
//===----------------------------------------------------------------------===//

#include "Arith/EFU.h"
#include "Arith/HalfFloat.h"
#include "llvm/Support/MathExtras.h"
#include <algorithm>
#include <cmath>

using llvm::bit_cast;

namespace {

struct Coefficients {
  uint32_t C0, C1, C2;
};
#include "EFUTables.inc"

const float NaN = bit_cast<float>(0x7FC00000u);
const float Infinity = bit_cast<float>(0x7F800000u);

float signedZero(float X) {
  return FPUtility::setSign(0.0f, bit_cast<uint32_t>(X) >> 31);
}

/// The unit treats denormals as zero.
float flushed(float X) {
  return bit_cast<uint32_t>(X) & 0x7F800000 ? X : signedZero(X);
}

/// (A * B) >> Shift, computed in 64 bits.
uint32_t multiply(uint64_t A, uint64_t B, unsigned Shift) {
  return uint32_t(A * B >> Shift);
}

/// Rounds an accumulator to its significand. Exact ties round down, and so does
/// a significand of all ones, which would change the exponent.
uint32_t rounded(uint32_t Accumulator) {
  const uint32_t Significand = Accumulator >> 8;
  return Significand + ((Accumulator & 0xFF) > 0x80 && Significand != 0xFFFFFF);
}

} // namespace

unsigned EFU::detectZeros(uint32_t Value) {
  Value &= 0x1FFFFFF;
  return Value ? llvm::countLeadingZeros(Value) - 7 : 25;
}

//===----------------------------------------------------------------------===//
// Reciprocal and roots
//===----------------------------------------------------------------------===//

float EFU::rcp(float X) {
  X = flushed(X);
  if (std::isnan(X))
    return NaN;
  if (X == 0.0f)
    return std::copysign(Infinity, X);
  const int E = FPUtility::getExponent(X);
  const uint32_t M = FPUtility::getMantissa(X), Sign = FPUtility::isNegative(X);
  const bool PowerOfTwo = M == 0x800000;
  // The result would be denormal.
  if (E > 126 || (E == 126 && !PowerOfTwo))
    return signedZero(X);
  if (PowerOfTwo)
    return FPUtility::buildFpRaw(Sign, 127 - E, 0);
  const Coefficients &C = RcpTable[M >> 16 & 0x7F];
  const uint32_t T = M & 0xFFFF, U = T >> 3, U2 = U * U >> 9;
  return FPUtility::buildFpRaw(
      Sign, 126 - E,
      rounded(multiply(C.C2, U2, 10) - multiply(C.C1, T, 9) + (C.C0 << 5)));
}

namespace {
/// Range reduction for both roots: halves the exponent. Odd exponents use the
/// second half of the table.
struct RootArgument {
  int Half;
  bool Odd, PowerOfFour;
  uint32_t Row, T, U2;

  explicit RootArgument(float X) {
    const int E = FPUtility::getExponent(X);
    const uint32_t M = FPUtility::getMantissa(X);
    Half = E >> 1;
    Odd = E & 1;
    PowerOfFour = !Odd && M == 0x800000;
    Row = (Odd ? 64 : 0) + (M >> 17 & 0x3F);
    T = (M & 0x1FFFF) << Odd;
    const uint32_t U = T >> 3;
    U2 = multiply(U, U, 13);
  }
};
} // namespace

float EFU::rsq(float X) {
  X = flushed(X);
  if (X == 0.0f)
    return std::copysign(Infinity, X);
  if (std::isnan(X) || X < 0.0f)
    return NaN;
  if (std::isinf(X))
    return 0.0f;
  const RootArgument A(X);
  if (A.PowerOfFour)
    return FPUtility::buildFp(0, -A.Half, 0);
  const Coefficients &C = RsqTable[A.Row];
  const uint32_t C2 = C.C2 << (A.Odd ? 1 : 3) & 0x3FFE;
  return FPUtility::buildFp(
      0, -A.Half - 1,
      rounded(multiply(C2, A.U2, 10) - multiply(C.C1, A.T, 12) + (C.C0 << 5)));
}

float EFU::sqrt(float X) {
  X = flushed(X);
  if (X == 0.0f)
    return X;
  if (std::isnan(X) || X < 0.0f)
    return NaN;
  if (std::isinf(X))
    return X;
  const RootArgument A(X);
  if (A.PowerOfFour)
    return FPUtility::buildFp(0, A.Half, 0);
  const Coefficients &C = SqrtTable[A.Row];
  return FPUtility::buildFp(0, A.Half,
                            rounded(multiply(C.C1 << 1, A.T, 12) -
                                    multiply(C.C2, A.U2, 10) + (C.C0 << 5)));
}

//===----------------------------------------------------------------------===//
// Power and logarithm to base 2
//===----------------------------------------------------------------------===//

float EFU::exp2(float X) {
  X = flushed(X);
  if (std::isnan(X))
    return NaN;
  if (X < -126.0f)
    return 0.0f;
  if (X >= 128.0f)
    return Infinity;
  // |X| in fixed point with 24 fractional bits, then split into floor and
  // fraction.
  const int E = FPUtility::getExponent(X);
  const uint32_t M = FPUtility::getMantissa(X);
  const uint32_t Fixed = E >= 0 ? M << (E + 1) : E >= -25 ? M >> (-E - 1) : 0;
  int Integer = Fixed >> 24;
  uint32_t Fraction = Fixed & 0xFFFFFF;
  if (X < 0.0f) {
    Integer = Fraction ? -Integer - 1 : -Integer;
    Fraction = Fraction ? Fraction ^ 0xFFFFFF : 0;
  }
  const Coefficients &C = Exp2Table[Fraction >> 17];
  const uint32_t T = Fraction & 0x1FFFF, U = T >> 4, U2 = U * U >> 13;
  return FPUtility::buildFp(0, Integer,
                            rounded((C.C0 << 5) + multiply(C.C1 << 2, T, 12) +
                                    multiply(C.C2 << 4, U2, 10)));
}

namespace {
/// The segment of log2(1 + fraction) and its arguments. Near 1 and 2 the result
/// is close to an integer: finer rows and scales preserve precision there.
struct Log2Segment {
  uint32_t Row;
  unsigned Scale;     // Additional fractional bits of the accumulator, plus 1.
  uint32_t Linear;    // Argument of the linear term.
  uint32_t Quadratic; // Argument of the quadratic term.
  bool Complement;    // The row contains 1 - log2.
  bool HalveQuadratic;
  bool FromTwo; // The arguments are relative to 2.

  explicit Log2Segment(uint32_t M) {
    const uint32_t F = M & 0x7FFFFF, D = 0u - M;
    if (F <= 0x1A2)
      *this = {194, 14, M << 14, (M & 0x3FFFF) << 7, false, false, false};
    else if (F <= 0x1061)
      *this = {194, 10, M << 10, (M & 0x3FFFFF) << 5, false, false, false};
    else if (F <= 0x66665)
      *this = {F >> 13, 4,    (M & 0x1FFF) << 4, (M & 0x1FFF) << 2, false,
               false,   false};
    else if (F < 0x400000)
      *this = {
          46 + (F >> 16), 1,    (M & 0xFFFF) << 1, (M & 0xFFFF) << 1, false,
          true,           false};
    else if (F <= 0x799999)
      *this = {46 + (F >> 16), 1, M & 0xFFFF, M & 0xFFFF, true, true, false};
    else if (F <= 0x7FDF3A)
      *this = {(F >> 14) - 318,
               5,
               (M & 0x3FFF) << 4,
               (M & 0x3FFF) << 2,
               true,
               true,
               false};
    else if (F < 0x7FFE00)
      *this = {194, 11, D << 10, D << 10 >> 5, true, true, true};
    else
      *this = {194, 15, D << 14, D << 14 >> 7, true, true, true};
  }

private:
  Log2Segment(uint32_t Row, unsigned Scale, uint32_t Linear, uint32_t Quadratic,
              bool Complement, bool HalveQuadratic, bool FromTwo)
      : Row(Row), Scale(Scale), Linear(Linear), Quadratic(Quadratic),
        Complement(Complement), HalveQuadratic(HalveQuadratic),
        FromTwo(FromTwo) {}
};
} // namespace

float EFU::log2(float X) {
  X = flushed(X);
  if (X == 0.0f)
    return -Infinity;
  if (std::isnan(X) || X < 0.0f)
    return NaN;
  if (std::isinf(X))
    return X;
  if (X == 1.0f)
    return 0.0f;

  const int E = FPUtility::getExponent(X);
  const uint32_t M = FPUtility::getMantissa(X);
  const bool Exact = M == 0x800000, Negative = E < 0;
  // |log2 X| is Integer plus a fraction. LeadingOne is the highest set bit of
  // Integer.
  const uint32_t Integer = std::abs(E) - (Negative && !Exact);
  const int LeadingOne = Integer ? int(llvm::Log2_32(Integer)) : -1;
  if (Exact)
    return FPUtility::buildFp(Negative, LeadingOne,
                              Integer << (23 - LeadingOne));

  const Log2Segment S(M);
  const Coefficients &C = Log2Table[S.Row];
  const bool Flip = S.Complement != Negative;
  const uint32_t Base = Flip ? ~(C.C0 << 4) : C.C0 << 4;
  const uint32_t U = S.Quadratic >> 3 & 0xFFFF;
  const uint32_t U2 = multiply(U, U, 11) & 0xFFFFF;
  const uint32_t Quadratic = multiply(C.C2, U2, 9) >> S.HalveQuadratic;
  const uint32_t Linear = multiply(C.C1, S.Linear & 0xFFFFFF, 14);
  const uint32_t Sum = S.FromTwo ? Linear + Quadratic : Linear - Quadratic;
  uint32_t Accumulator = Base + (S.FromTwo != Negative ? 0u - Sum : Sum);

  int Exponent = 1;
  if (Flip) {
    const unsigned Sign = S.Scale - 1;
    Accumulator = Accumulator >> Sign | (Sign ? ~0u << (32 - Sign) : 0);
    if (!(Accumulator >> 31) && LeadingOne < 0) {
      Accumulator <<= 1;
      Exponent = 2;
    }
  } else if (LeadingOne >= 0) {
    Accumulator >>= S.Scale - 1;
  } else {
    const unsigned Zeros = detectZeros(Accumulator >> 7);
    Accumulator <<= Zeros;
    Exponent = Zeros + S.Scale;
  }
  const uint32_t Fraction = rounded(Accumulator);
  if (LeadingOne < 0)
    return FPUtility::buildFp(Negative, -Exponent, Fraction);
  return FPUtility::buildFp(Negative, LeadingOne,
                            Fraction >> (LeadingOne + 1) |
                                Integer << (23 - LeadingOne));
}

//===----------------------------------------------------------------------===//
// Sine and cosine
//===----------------------------------------------------------------------===//

namespace {

/// Computes sin(pi/2 * Y) for |Y| <= 1.
float sineOfQuarterTurns(float Y) {
  if (Y == 0.0f || std::fabs(Y) == 1.0f)
    return Y;
  const int E = FPUtility::getExponent(Y);
  const uint32_t M = FPUtility::getMantissa(Y), F = M & 0x7FFFFF;
  uint32_t Row, Linear, Quadratic;
  if (E <= -12) {
    Row = 144;
    Linear = M;
    Quadratic = M >> 6;
  } else if (E <= -4) {
    Row = 8 * (E + 11) + (F >> 20);
    Linear = M & 0xFFFFF;
    Quadratic = Linear >> 2;
  } else if (E == -3) {
    Row = 128 + (F >> 19);
    Linear = M & 0x7FFFF;
    Quadratic = Linear >> 1;
  } else {
    Row = (E == -2 ? 64 : 96) + (F >> 18);
    Linear = Quadratic = M & 0x3FFFF;
  }
  const Coefficients &C = SinTable[Row];
  const uint32_t U = Quadratic >> 3 & 0x7FFF, U2 = U * U >> 11;
  const uint32_t Accumulator =
      (C.C0 << 5) + multiply(C.C1, Linear, 15) - multiply(C.C2, U2, 13);
  const unsigned Zeros = std::min(llvm::countLeadingZeros(Accumulator), 2u);
  return FPUtility::buildFp(FPUtility::isNegative(Y), E + 1 - int(Zeros),
                            rounded(Accumulator << Zeros));
}

constexpr uint64_t QuarterTurn = (1ull << 48) - 1;

/// 2|X|/pi as Significand * 2^(Exponent - 47), normalised to bit 47.
struct QuarterTurns {
  uint64_t Significand;
  int Exponent;

  explicit QuarterTurns(float X) : Exponent(FPUtility::getExponent(X)) {
    // Multiplies by 2^47/pi = 0x28BE60DB9391 in two steps, to fit into 64 bits.
    const uint64_t M = FPUtility::getMantissa(X);
    Significand = M * 0x145F000 + (M * 0x60DB9391 >> 21);
    if (Significand >> 48)
      Significand >>= 1;
    else
      --Exponent;
  }
  /// In fixed point with 48 fractional bits. Only the low 16 bits of the
  /// integer are valid, which is enough for the quadrant.
  uint64_t fixed() const { return Significand << (std::min(Exponent, 62) + 1); }
};

float sineOfFraction(uint32_t Sign, uint64_t Fraction) {
  const unsigned Zeros = EFU::detectZeros(uint32_t(Fraction >> 23));
  return sineOfQuarterTurns(FPUtility::buildFp(
      Sign, -int(Zeros) - 1, uint32_t(Fraction << Zeros >> 24)));
}

} // namespace

float EFU::sin(float X) {
  X = flushed(X);
  if (std::isnan(X) || std::isinf(X))
    return NaN;
  if (X == 0.0f || std::fabs(X) == 0x1p-126f)
    return X;
  const QuarterTurns Q(X);
  const uint32_t Sign = FPUtility::isNegative(X);
  if (Q.Exponent < 0)
    return sineOfQuarterTurns(
        FPUtility::buildFp(Sign, Q.Exponent, uint32_t(Q.Significand >> 24)));
  const uint64_t Fixed = Q.fixed(), Quadrant = Fixed >> 48;
  const uint64_t Fraction = (Quadrant & 1 ? ~Fixed : Fixed) & QuarterTurn;
  return sineOfFraction(Sign ^ (Quadrant >> 1 & 1), Fraction);
}

float EFU::cos(float X) {
  X = flushed(X);
  if (std::isnan(X) || std::isinf(X))
    return NaN;
  if (X == 0.0f)
    return 1.0f;
  const QuarterTurns Q(X);
  if (Q.Exponent < 0)
    return sineOfFraction(
        0, ~(Q.Significand >> (-std::max(Q.Exponent, -49) - 1)) & QuarterTurn);
  const uint64_t Fixed = Q.fixed(), Quadrant = Fixed >> 48;
  const uint64_t Fraction = (Quadrant & 1 ? Fixed : ~Fixed) & QuarterTurn;
  return sineOfFraction((Quadrant ^ Quadrant >> 1) & 1, Fraction);
}

//===----------------------------------------------------------------------===//
// Half precision
//===----------------------------------------------------------------------===//

namespace {
constexpr uint16_t HalfNaN = 0x7E00, HalfInfinity = 0x7C00;

uint16_t flushed(uint16_t X) { return X & 0x7C00 ? X : X & 0x8000; }
bool isNaN(uint16_t X) { return (X & 0x7FFF) > HalfInfinity; }

/// Rounds to nearest, removing the low \p Bits. Ties and \p AllOnes round down.
uint32_t roundedHalf(uint32_t Value, unsigned Bits, uint32_t AllOnes) {
  const uint32_t Kept = Value >> Bits;
  return Kept +
         ((Value & ((1u << Bits) - 1)) > 1u << (Bits - 1) && Kept != AllOnes);
}
} // namespace

uint16_t EFU::rsqh(uint16_t X) {
  X = flushed(X);
  if ((X & 0x7FFF) == 0)
    return X | HalfInfinity;
  if (isNaN(X) || X & 0x8000)
    return HalfNaN;
  if (X == HalfInfinity)
    return 0;
  const uint32_t E = X >> 10, F = X & 0x3FF;
  if (F == 0 && (E & 1))
    return (0x5A00 - (E << 9)) & 0x7C00;
  const bool OddPower = !(E & 1);
  const uint32_t Row = RsqhTable[F >> 5 << 1 | uint32_t(OddPower)];
  const uint32_t Base = (Row >> 6 & ~3u) | 0x8000, Slope = (Row & 0xFF) << 3;
  const uint32_t Value = Base - (Slope * (F & 0x1F) >> (OddPower ? 4 : 5));
  return ((0x5800 - (E << 9)) & 0x7C00) |
         (roundedHalf(Value, 5, 0x3FF) & 0x3FF);
}

uint16_t EFU::exp2h(uint16_t X) {
  X = flushed(X);
  if (isNaN(X))
    return HalfNaN;
  if (X > 0xCB00) // Below -14.
    return 0;
  const uint32_t E = X >> 10 & 31, F = X & 0x3FF;
  const bool Negative = X & 0x8000;
  if (!Negative && E > 18)
    return HalfInfinity;
  if (E == 0)
    return 0x3C00;
  const uint32_t V = 0x400 | F;
  const uint32_t Fixed = E < 15 ? V >> (14 - std::max(E, 3u)) : V << (E - 14);
  int Integer = Fixed >> 11;
  uint32_t Fraction = Fixed & 0x7FF;
  if (Negative) {
    Integer = Fraction ? -Integer - 1 : -Integer;
    Fraction = Fraction ? Fraction ^ 0x7FF : 0;
  }
  const uint32_t Row = Exp2hTable[Fraction >> 5];
  const uint32_t Base = Row >> 6 | 0x2000, Slope = (Row & 0x3F) << 5;
  const uint32_t Value = Base + (Slope * (Fraction & 0x1F) >> 8);
  return ((0x3C00 + Integer * 0x400) & 0x7C00) |
         (roundedHalf(Value, 3, 0x7FF) & 0x3FF);
}

uint16_t EFU::log2h(uint16_t X) {
  X = flushed(X);
  if ((X & 0x7FFF) == 0)
    return 0xFC00;
  if (isNaN(X) || X & 0x8000)
    return HalfNaN;
  if (X == HalfInfinity)
    return X;
  if (X == 0x3C00)
    return 0;
  const uint32_t E = X >> 10, F = X & 0x3FF;
  const bool Negative = E < 15;
  const uint32_t Integer = std::abs(int(E) - 15) - (Negative && F);
  const int LeadingOne = Integer ? int(llvm::Log2_32(Integer)) : -1;

  // Fractions from 0.5 up are looked up by their distance from 1.
  const bool Fold = F >= 0x200;
  uint32_t G = F;
  if (Fold)
    G = F & 0x1FF ? 0x200 - (F & 0x1FF) : 0x1FF;
  // Rows for G < 16 start at their second argument, so the first offset is -1.
  const uint32_t Offset = G >= 16 ? G & 15 : (G & 7) - 1;
  const uint32_t Row = Log2hTable[(G >= 16  ? G >> 4 << 1
                                   : G >= 8 ? 64
                                            : 0) |
                                  uint32_t(Fold)];
  int Adjust = Row >> 25;
  uint32_t Accumulator =
      (Row >> 14 & 0x7FF) + ((Row & 0x3FFF) * Offset >> 1) + 0x800;
  const unsigned Zeros =
      std::min(llvm::countLeadingZeros(Accumulator << 16 | 1u), 4u);
  Adjust -= 4 - int(Zeros);
  Accumulator <<= Zeros;

  uint32_t High = 0;
  bool Shifted = false;
  if (Fold != Negative) {
    Accumulator = ~Accumulator;
    if (Adjust == 1) {
      Adjust = 2;
      Accumulator <<= 1;
    } else {
      High = (0x400 << Adjust) - 0x800;
      Shifted = true;
    }
  }
  const uint32_t Fraction =
      G == 0 ? 0 : (roundedHalf(Accumulator, 5, 0x7FF) & 0x7FF) | High;
  const uint32_t Sign = Negative ? 0x8000 : 0;
  if (LeadingOne >= 0)
    return Sign |
           ((Fraction >> (Adjust + LeadingOne) | Integer << (10 - LeadingOne)) &
            0x3FF) |
           ((0x3C00 + (LeadingOne << 10)) & 0x7C00);
  if (Shifted)
    return Sign | (Fraction >> (Adjust - 1) & 0x3FF) | 0x3800;
  return Sign | (Fraction & 0x3FF) | ((0x3C00 - Adjust * 0x400) & 0x7C00);
}

//===----------------------------------------------------------------------===//
// Dispatch
//===----------------------------------------------------------------------===//

template <uint16_t (*Operation)(uint16_t)>
static uint32_t onHalves(uint32_t Operand) {
  return Operation(Operand & 0xFFFF) | uint32_t(Operation(Operand >> 16)) << 16;
}

static float sineInDomain(float Y) {
  Y = flushed(Y);
  return std::fabs(Y) <= 1.0f ? sineOfQuarterTurns(Y) : NaN;
}

bool EFU::ks_efu(uint32_t Op, uint32_t Operand, uint32_t &Result) {
  const float X = bit_cast<float>(Operand);
  switch (Op) {
  case Rcp:
    Result = bit_cast<uint32_t>(rcp(X));
    return true;
  case Rsq:
    Result = bit_cast<uint32_t>(rsq(X));
    return true;
  case Log2:
    Result = bit_cast<uint32_t>(log2(X));
    return true;
  case Exp2:
    Result = bit_cast<uint32_t>(exp2(X));
    return true;
  case Sin:
    Result = bit_cast<uint32_t>(sin(X));
    return true;
  case Cos:
    Result = bit_cast<uint32_t>(cos(X));
    return true;
  case Sqrt:
    Result = bit_cast<uint32_t>(sqrt(X));
    return true;
  case SinQuarterTurns:
    Result = bit_cast<uint32_t>(sineInDomain(X));
    return true;
  case RsqHalf:
    Result = onHalves<rsqh>(Operand & 0xFFFF);
    return true;
  case Log2Half:
    Result = onHalves<log2h>(Operand & 0xFFFF);
    return true;
  case Exp2Half:
    Result = onHalves<exp2h>(Operand & 0xFFFF);
    return true;
  default:
    return false;
  }
}
