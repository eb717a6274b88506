//===- Conversions.h - Conversion intrinsics by type ------------*- C++ -*-===//

#ifndef KCLC_IR_INTRINSICS_CONVERSIONS_H
#define KCLC_IR_INTRINSICS_CONVERSIONS_H

#include "IR/Intrinsics/KGPUIntrinsics.h"

namespace llvm {
namespace KGPU {

/// Returns the intrinsic that converts a half or float to an integer of 16 or
/// 32 bits.
inline unsigned getConversionToInteger(bool FromHalf, unsigned Width,
                                       bool IsSigned) {
  constexpr unsigned Ids[2][2][2] = {
      {{Intrinsic::kstr_f322u16, Intrinsic::kstr_f322s16},
       {Intrinsic::kstr_f322u32, Intrinsic::kstr_f322s32}},
      {{Intrinsic::kstr_f162u16, Intrinsic::kstr_f162s16},
       {Intrinsic::kstr_f162u32, Intrinsic::kstr_f162s32}}};
  return Ids[FromHalf][Width == 32][IsSigned];
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_INTRINSICS_CONVERSIONS_H
