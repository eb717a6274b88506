//===- FoldConversion.cpp - Constant-fold conversion intrinsics -----------===//
//
// The name of each intrinsic contains the source and result types. Its operands
// are the value, a flag for saturation and the rounding mode.
//
//===----------------------------------------------------------------------===//

#include "Arith/FoldFamilies.h"
#include "Arith/PavixALU.h"
#include "Arith/TargetFloat.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include <limits>

using namespace llvm;
using namespace llvm::KGPU;

namespace {

struct Conversion {
  unsigned Id;
  Constant *(*Fold)(Type *, Constant *, bool Saturate, uint8_t Rounding);
};

template <typename T> Constant *makeResult(Type *Ty, T X) {
  if constexpr (std::is_integral_v<T>)
    return ConstantInt::get(Ty, X, std::is_signed_v<T>);
  else
    return makeConstant(Ty, X);
}

template <typename From, typename To, To (*Convert)(From, bool, uint8_t)>
Constant *fromInteger(Type *Ty, Constant *X, bool Saturate, uint8_t Rounding) {
  const auto *Value = dyn_cast<ConstantInt>(X);
  return Value ? makeResult(Ty, Convert(From(Value->getZExtValue()), Saturate,
                                        Rounding))
               : nullptr;
}

Constant *same(Type *Ty, Constant *X, bool, uint8_t) {
  return X->getType() == Ty && isa<ConstantInt>(X) ? X : nullptr;
}

/// Always saturates. Calls never set the flag, so a call with it isn't folded.
template <typename To>
Constant *fromFloat(Type *Ty, Constant *X, bool Saturate, uint8_t Rounding) {
  const auto *Value = dyn_cast<ConstantFP>(X);
  if (!Value || Saturate)
    return nullptr;
  if (Rounding > RoundTowardNegative)
    Rounding = RoundTowardZero;
  const float F = convertToSingle(Value->getValueAPF());
  using Limits = std::numeric_limits<To>;
  if constexpr (std::is_signed_v<To>)
    return makeResult(
        Ty, To(std::clamp<int32_t>(PavixALU::f32_2_s32(F, false, Rounding),
                                   Limits::min(), Limits::max())));
  else
    return makeResult(
        Ty, To(std::min<uint32_t>(PavixALU::f32_2_u32(F, false, Rounding),
                                  Limits::max())));
}

Constant *singleToHalf(Type *Ty, Constant *X, bool Saturate, uint8_t Rounding) {
  const auto *Value = dyn_cast<ConstantFP>(X);
  return Value ? makeConstant(Ty, PavixALU::Mk3::f32_2_f16(
                                      convertToSingle(Value->getValueAPF()),
                                      Saturate, Rounding))
               : nullptr;
}

#define FROM_INTEGER(SOURCE, RESULT, FROM, TO)                                 \
  {                                                                            \
    Intrinsic::kstr_##SOURCE##2##RESULT,                                       \
        fromInteger<FROM, TO, PavixALU::SOURCE##_2_##RESULT>                   \
  }

const Conversion Conversions[] = {
    {Intrinsic::kstr_f162s16, fromFloat<int16_t>},
    {Intrinsic::kstr_f162s32, fromFloat<int32_t>},
    {Intrinsic::kstr_f162u16, fromFloat<uint16_t>},
    {Intrinsic::kstr_f162u32, fromFloat<uint32_t>},
    {Intrinsic::kstr_f322s16, fromFloat<int16_t>},
    {Intrinsic::kstr_f322s32, fromFloat<int32_t>},
    {Intrinsic::kstr_f322u16, fromFloat<uint16_t>},
    {Intrinsic::kstr_f322u32, fromFloat<uint32_t>},
    {Intrinsic::kstr_f322f16, singleToHalf},
    {Intrinsic::kstr_s162s16, same},
    {Intrinsic::kstr_s322s32, same},
    {Intrinsic::kstr_u162u16, same},
    {Intrinsic::kstr_u322u32, same},
    FROM_INTEGER(s16, s32, int16_t, int32_t),
    FROM_INTEGER(s16, u16, int16_t, uint16_t),
    FROM_INTEGER(s16, u32, int16_t, uint32_t),
    FROM_INTEGER(s16, f16, int16_t, kfloat16),
    FROM_INTEGER(s16, f32, int16_t, float),
    FROM_INTEGER(s32, s16, int32_t, int16_t),
    FROM_INTEGER(s32, u16, int32_t, uint16_t),
    FROM_INTEGER(s32, u32, int32_t, uint32_t),
    FROM_INTEGER(s32, f16, int32_t, kfloat16),
    FROM_INTEGER(s32, f32, int32_t, float),
    FROM_INTEGER(u16, s16, uint16_t, int16_t),
    FROM_INTEGER(u16, s32, uint16_t, int32_t),
    FROM_INTEGER(u16, u32, uint16_t, uint32_t),
    FROM_INTEGER(u16, f16, uint16_t, kfloat16),
    FROM_INTEGER(u16, f32, uint16_t, float),
    FROM_INTEGER(u32, s16, uint32_t, int16_t),
    FROM_INTEGER(u32, s32, uint32_t, int32_t),
    FROM_INTEGER(u32, u16, uint32_t, uint16_t),
    FROM_INTEGER(u32, f16, uint32_t, kfloat16),
    FROM_INTEGER(u32, f32, uint32_t, float),
};

const Conversion *findConversion(unsigned Id) {
  const auto *Found =
      find_if(Conversions, [&](const Conversion &C) { return C.Id == Id; });
  return Found == std::end(Conversions) ? nullptr : Found;
}

} // namespace

bool KGPU::isConversionIntrinsic(unsigned Id) { return findConversion(Id); }

Constant *KGPU::foldConversion(const ScalarCall &Call) {
  const Conversion *C = findConversion(Call.Id);
  if (!C || Call.Operands.size() != 3)
    return nullptr;
  const APInt *Saturate = Call.getInteger(1), *Rounding = Call.getInteger(2);
  if (!Saturate || !Rounding)
    return nullptr;
  return C->Fold(Call.Result, Call.Operands[0], !Saturate->isZero(),
                 uint8_t(Rounding->getRawData()[0]));
}
