//===- Arithmetic.cpp
//------------------------------------------------------===//

#include "Arithmetic.h"
#include "llvm/ADT/APFloat.h"
#include <algorithm>
#include <cmath>
#include <limits>

using namespace model;

float model::halfToFloat(uint32_t Half) {
  uint32_t Sign = (Half & 0x8000) << 16;
  uint32_t Exponent = Half >> 10 & 31, Fraction = Half & 0x3FF;
  if (Exponent == 31)
    return asFloat(Fraction ? 0x7FC00000 : Sign | 0x7F800000);
  if (Exponent == 0)
    return asFloat(Sign | asBits(Fraction * 0x1p-24f));
  return asFloat(Sign | (Exponent + 112) << 23 | Fraction << 13);
}

uint32_t model::floatToHalf(float X, Rounding R) {
  uint32_t Bits = asBits(X);
  uint32_t Sign = Bits >> 16 & 0x8000;
  uint32_t Magnitude = Bits & 0x7FFFFFFF;
  if (Magnitude > 0x7F800000)
    return 0x7E00;
  if (Magnitude == 0x7F800000)
    return Sign | 0x7C00;
  bool AwayFromZero = (R == Up && !Sign) || (R == Down && Sign);
  if (Magnitude >= 0x47800000) // 2^16
    return Sign | (R == NearestEven || AwayFromZero ? 0x7C00 : 0x7BFF);
  if (Magnitude < 0x33800000) // 2^-24: a zero in every mode
    return Sign;
  int Exponent = int(Magnitude >> 23) - 112;
  uint32_t Significand = (Magnitude & 0x7FFFFF) | 0x800000;
  // Bits below the half's last one; more of them for a denormal.
  unsigned Drop = Exponent > 0 ? 13 : 14 - Exponent;
  uint32_t Kept = Significand >> Drop;
  uint32_t Rest = Significand & ((1u << Drop) - 1), Middle = 1u << (Drop - 1);
  if (R == NearestEven)
    Kept += Rest > Middle || (Rest == Middle && Kept & 1);
  else if (AwayFromZero)
    Kept += Rest != 0;
  // A carry runs into the exponent, which is what rounding up means.
  return Sign | (Exponent > 0 ? ((Exponent - 1) << 10) + Kept : Kept);
}

float model::saturate(float X) { return X > 0 ? std::min(X, 1.0f) : 0.0f; }

float model::roundToInteger(Op Code, float X) {
  if (std::isnan(X))
    return asFloat(0x7FC00000);
  switch (Code) {
  case Op::FloorF:
    return std::floor(X);
  case Op::CeilF:
    return std::ceil(X);
  case Op::TruncF:
    return std::trunc(X);
  case Op::RndAzF:
    return std::round(X);
  default:
    return std::nearbyint(X);
  }
}

float model::elementary(Op Code, float X) {
  switch (Code) {
  case Op::Rcp:
    return 1.0f / X;
  case Op::Rsq:
  case Op::RsqH:
    return 1.0f / std::sqrt(X);
  case Op::Log2:
  case Op::Log2H:
    return std::log2(X);
  case Op::Exp2:
  case Op::Exp2H:
    return std::exp2(X);
  case Op::Sin:
    return std::sin(X);
  case Op::Cos:
    return std::cos(X);
  default:
    return std::sqrt(X);
  }
}

namespace {
struct Range {
  int64_t Low, High;
};
} // namespace

static Range rangeOf(DataType T) {
  switch (T) {
  case DataType::U16:
    return {0, 0xFFFF};
  case DataType::S16:
    return {-0x8000, 0x7FFF};
  case DataType::S32:
    return {std::numeric_limits<int32_t>::min(),
            std::numeric_limits<int32_t>::max()};
  case DataType::S8Half:
  case DataType::S8Full:
    return {-0x80, 0x7F};
  default:
    return {0, 0xFFFFFFFF};
  }
}

static int64_t integerValue(uint32_t Bits, DataType T) {
  switch (T) {
  case DataType::U16:
    return Bits & 0xFFFF;
  case DataType::S16:
    return int16_t(Bits);
  case DataType::S32:
    return int32_t(Bits);
  case DataType::S8Half:
  case DataType::S8Full:
    return int8_t(Bits);
  default:
    return Bits;
  }
}

/// \p Value rounded to a float of \p Semantics, as its bits.
static uint32_t integerToFloat(int64_t Value, Rounding R,
                               const llvm::fltSemantics &Semantics) {
  static constexpr llvm::RoundingMode Modes[4] = {
      llvm::RoundingMode::TowardZero, llvm::RoundingMode::NearestTiesToEven,
      llvm::RoundingMode::TowardPositive, llvm::RoundingMode::TowardNegative};
  llvm::APFloat F(Semantics);
  F.convertFromAPInt(llvm::APInt(64, Value, true), true, Modes[R]);
  return F.bitcastToAPInt().getZExtValue();
}

static int64_t floatToInteger(float X, DataType To, Rounding R) {
  if (std::isnan(X))
    return 0;
  double Y = R == TowardZero    ? std::trunc(double(X))
             : R == NearestEven ? std::nearbyint(double(X))
             : R == Up          ? std::ceil(double(X))
                                : std::floor(double(X));
  Range Limits = rangeOf(To);
  if (Y <= Limits.Low)
    return Limits.Low;
  return Y >= Limits.High ? Limits.High : int64_t(Y);
}

uint32_t model::convert(uint32_t Bits, DataType From, DataType To,
                        bool Saturate, Rounding R) {
  if (From == To && From < DataType::S8Half)
    return Bits;
  int64_t Value;
  if (isFloatType(From)) {
    float X = From == DataType::F16 ? halfToFloat(Bits) : asFloat(Bits);
    if (To == DataType::F32)
      return asBits(X);
    if (To == DataType::F16)
      return floatToHalf(X, R);
    Value = floatToInteger(X, To, R);
  } else {
    Value = integerValue(Bits, From);
    if (To == DataType::F32)
      return integerToFloat(Value, R, llvm::APFloat::IEEEsingle());
    if (To == DataType::F16)
      return integerToFloat(Value, R, llvm::APFloat::IEEEhalf());
    if (Saturate) {
      Range Limits = rangeOf(To);
      Value = std::clamp(Value, Limits.Low, Limits.High);
    }
  }
  return isFullType(To) ? Value : Value & 0xFFFF;
}
