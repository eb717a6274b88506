//===- Arithmetic.cpp - Arithmetic with the GPU's rounding and range ------===//

#include "Arithmetic.h"
#include "Arith/PavixALU.h"

using namespace model;

float model::halfToFloat(uint32_t Half) {
  return kfloat16::fromBits(Half).convToFloat();
}

uint32_t model::floatToHalf(float X, Rounding R) {
  return kfloat16(R).convFromFloat(X, /*KeepDenormals=*/true).bits;
}

float model::saturate(float X) { return PavixALU::clamp_f32(X, true); }

float model::roundToInteger(Op Code, float X) {
  switch (Code) {
  case Op::FloorF:
    return PavixALU::floor_f32(X, false);
  case Op::CeilF:
    return PavixALU::ceil_f32(X, false);
  case Op::TruncF:
    return PavixALU::trunc_f32(X, false);
  case Op::RndAzF:
    return PavixALU::rndaz_f32(X, false);
  default:
    return PavixALU::rndne_f32(X, false);
  }
}

uint32_t model::elementary(Op Code, uint32_t Bits, bool Full) {
  auto Run = [&](auto Single, auto Half) -> uint32_t {
    if (Full)
      return asBits(Single(asFloat(Bits), false));
    return Half(kfloat16::fromBits(Bits), false).bits;
  };
  switch (Code) {
  case Op::Rcp:
    return Run(PavixALU::rcp_f32, PavixALU::rcp_f16);
  case Op::Rsq:
  case Op::RsqH:
    return Run(PavixALU::rsq_f32, PavixALU::rsq_f16);
  case Op::Log2:
  case Op::Log2H:
    return Run(PavixALU::klog2_f32, PavixALU::klog2_f16);
  case Op::Exp2:
  case Op::Exp2H:
    return Run(PavixALU::kexp2_f32, PavixALU::kexp2_f16);
  case Op::Sin:
    return Run(PavixALU::ksin_f32, PavixALU::ksin_f16);
  case Op::Cos:
    return Run(PavixALU::kcos_f32, PavixALU::kcos_f16);
  default:
    return Run(PavixALU::ksqrt_f32, PavixALU::ksqrt_f16);
  }
}

namespace {
uint32_t bitsOf(float X) { return asBits(X); }
uint32_t bitsOf(kfloat16 X) { return X.bits; }
uint32_t bitsOf(uint16_t X) { return X; }
uint32_t bitsOf(int16_t X) { return uint16_t(X); }
uint32_t bitsOf(uint32_t X) { return X; }
uint32_t bitsOf(int32_t X) { return X; }
} // namespace

uint32_t model::convert(uint32_t Bits, DataType From, DataType To,
                        bool Saturate, Rounding R) {
  using DT = DataType;
  // Sign-extends bytes, which are in the low bits of a register.
  if (From == DT::S8Half || From == DT::S8Full) {
    Bits = int8_t(Bits);
    From = From == DT::S8Half ? DT::S16 : DT::S32;
    if (From == DT::S16)
      Bits &= 0xFFFF;
  }
  if (From == To)
    return Bits;
  constexpr auto Pair = [](DT A, DT B) {
    return unsigned(A) << 3 | unsigned(B);
  };
  float Single = asFloat(Bits);
  kfloat16 Half = kfloat16::fromBits(Bits);
  switch (Pair(From, To)) {
#define CONVERT(FROM, TO, VALUE, NAME)                                         \
  case Pair(DT::FROM, DT::TO):                                                 \
    return bitsOf(PavixALU::NAME(VALUE, Saturate, R));
    CONVERT(F16, F32, Half, f16_2_f32)
    CONVERT(F16, U16, Half, f16_2_u16)
    CONVERT(F16, S16, Half, f16_2_s16)
    CONVERT(F16, U32, Single = Half.convToFloat(), f32_2_u32)
    CONVERT(F16, S32, Single = Half.convToFloat(), f32_2_s32)
    CONVERT(F32, U32, Single, f32_2_u32)
    CONVERT(F32, S32, Single, f32_2_s32)
    CONVERT(U16, F16, Bits, u16_2_f16)
    CONVERT(U16, F32, Bits, u16_2_f32)
    CONVERT(U16, S16, Bits, u16_2_s16)
    CONVERT(U16, U32, Bits, u16_2_u32)
    CONVERT(U16, S32, Bits, u16_2_s32)
    CONVERT(S16, F16, Bits, s16_2_f16)
    CONVERT(S16, F32, Bits, s16_2_f32)
    CONVERT(S16, U16, Bits, s16_2_u16)
    CONVERT(S16, U32, Bits, s16_2_u32)
    CONVERT(S16, S32, Bits, s16_2_s32)
    CONVERT(U32, F16, Bits, u32_2_f16)
    CONVERT(U32, F32, Bits, u32_2_f32)
    CONVERT(U32, U16, Bits, u32_2_u16)
    CONVERT(U32, S16, Bits, u32_2_s16)
    CONVERT(U32, S32, Bits, u32_2_s32)
    CONVERT(S32, F16, Bits, s32_2_f16)
    CONVERT(S32, F32, Bits, s32_2_f32)
    CONVERT(S32, U16, Bits, s32_2_u16)
    CONVERT(S32, S16, Bits, s32_2_s16)
    CONVERT(S32, U32, Bits, s32_2_u32)
#undef CONVERT
  case Pair(DT::F32, DT::F16):
    return floatToHalf(Single, R);
  // Converts to 32 bits first, which saturates.
  case Pair(DT::F32, DT::U16):
    return bitsOf(
        PavixALU::u32_2_u16(PavixALU::f32_2_u32(Single, true, R), true, R));
  case Pair(DT::F32, DT::S16):
    return bitsOf(
        PavixALU::s32_2_s16(PavixALU::f32_2_s32(Single, true, R), true, R));
  default: // Conversions to a byte only truncate to the register.
    return isFullType(To) ? Bits : Bits & 0xFFFF;
  }
}
