//===- FoldInteger.cpp - Constant-fold integer intrinsics -----------------===//

#include "Arith/FoldFamilies.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/Support/MathExtras.h"
#include <algorithm>

using namespace llvm;

namespace {

/// The operands, both zero- and sign-extended, and the width of the result, to
/// which the value is truncated.
struct Operands {
  unsigned Width;
  unsigned SourceWidth;
  uint64_t U[4];
  int64_t S[4];
};

using Result = Optional<uint64_t>;

struct Operation {
  unsigned Id;
  unsigned NumOperands;
  Result (*Fold)(const Operands &);
};

uint64_t low16(uint64_t X) { return X & 0xFFFF; }
uint64_t high16(uint64_t X) { return X >> 16 & 0xFFFF; }

uint64_t clampSigned(int64_t X, unsigned Width) {
  return std::clamp(X, minIntN(Width), maxIntN(Width));
}
uint64_t clampUnsigned(int64_t X, unsigned Width) {
  return std::clamp<int64_t>(X, 0, maxUIntN(Width));
}

uint64_t magnitude(int64_t X) { return X < 0 ? 0 - uint64_t(X) : X; }

/// The GPU takes field widths and shift amounts modulo the operand's width.
unsigned modulo(uint64_t Count, unsigned Width) {
  return Count % (Width == 64 ? 64 : Width == 32 ? 32 : 16);
}

uint64_t fieldMask(unsigned Width, unsigned Offset) {
  return maskTrailingOnes<uint64_t>(Width) << Offset;
}

/// Returns fewer bits for a field that extends beyond the value.
Result extractField(const Operands &O, bool Signed) {
  const uint64_t Width = O.U[0], Offset = O.U[1];
  if (!Width)
    return 0;
  // The instructions that implement this treat such values differently.
  if (Width > O.Width || Offset >= O.Width)
    return None;
  const unsigned Length = std::min(Width, O.Width - Offset);
  const uint64_t Field = O.U[2] >> Offset & maskTrailingOnes<uint64_t>(Length);
  return Signed ? SignExtend64(Field, Length) : Field;
}

Result insertField(const Operands &O) {
  const unsigned Offset = modulo(O.U[1], O.Width);
  const uint64_t Mask = fieldMask(modulo(O.U[0], O.Width), Offset);
  return (O.U[2] << Offset & Mask) | (O.U[3] & ~Mask);
}

Result absNeg(const Operands &O) {
  switch (O.U[1]) {
  case 0:
    return magnitude(O.S[0]);
  case 1:
    return 0 - O.U[0];
  case 2:
    return 0 - magnitude(O.S[0]);
  default:
    return None;
  }
}

Result shiftAndMask(const Operands &O, bool Left) {
  if (O.Width != 16 && O.Width != 32)
    return None;
  const unsigned Count = modulo(O.U[0], O.Width);
  return (Left ? O.U[1] << Count : O.U[1] >> Count) & O.U[2];
}

/// Concatenates two 16-bit halves. Bits 0 and 1 of the modifier select the high
/// half of the first and second operand.
Result concatenate(const Operands &O) {
  if (O.SourceWidth == 16)
    return O.U[2] == 0 ? Result(O.U[0] << 16 | O.U[1]) : None;
  if (O.SourceWidth != 32 || O.U[2] > 3)
    return None;
  return (O.U[2] & 1 ? high16(O.U[0]) : low16(O.U[0])) << 16 |
         (O.U[2] & 2 ? high16(O.U[1]) : low16(O.U[1]));
}

/// Sums the absolute differences of bytes, except where the first operand has a
/// zero byte. Saturates.
Result sumOfDifferences(const Operands &O) {
  uint64_t Sum = O.U[2];
  for (unsigned Shift = 0; Shift < 32; Shift += 8)
    if (const int Reference = uint8_t(O.U[0] >> Shift))
      Sum += std::abs(Reference - uint8_t(O.U[1] >> Shift));
  return std::min<uint64_t>(Sum, maxUIntN(32));
}

#define FOLD(EXPRESSION) [](const Operands &O) -> Result { return EXPRESSION; }

const Operation Operations[] = {
    {Intrinsic::clz, 1, FOLD(countLeadingZeros(O.U[0]) - (64 - O.SourceWidth))},
    {Intrinsic::ctz, 1,
     FOLD(std::min<uint64_t>(countTrailingZeros(O.U[0]), O.SourceWidth))},
    {Intrinsic::iabs, 1, FOLD(magnitude(O.S[0]))},
    // Unlike clz and ctz, these return all ones for 0.
    {Intrinsic::kgpu_clz, 1,
     FOLD(O.U[0] ? countLeadingZeros(O.U[0]) - (64 - O.SourceWidth)
                 : ~uint64_t(0))},
    {Intrinsic::kgpu_ctz, 1,
     FOLD(O.U[0] ? countTrailingZeros(O.U[0]) : ~uint64_t(0))},
    {Intrinsic::kgpu_clzs, 1,
     FOLD(APInt(O.SourceWidth, O.U[0]).getNumSignBits())},
    {Intrinsic::kgpu_bfrev, 1,
     FOLD(reverseBits(O.U[0]) >> (64 - O.SourceWidth))},
    {Intrinsic::kgpu_extract_lo, 1, FOLD(Lo_32(O.U[0]))},
    {Intrinsic::kgpu_extract_hi, 1, FOLD(Hi_32(O.U[0]))},

    {Intrinsic::kgpu_getbit, 2,
     FOLD(O.U[0] >> (O.U[1] % (O.SourceWidth == 16 ? 16 : 32)) & 1)},
    {Intrinsic::kgpu_iabsneg, 2, absNeg},
    {Intrinsic::kgpu_iadd_sat, 2, FOLD(clampSigned(O.S[0] + O.S[1], O.Width))},
    {Intrinsic::kgpu_isub_sat, 2, FOLD(clampSigned(O.S[0] - O.S[1], O.Width))},
    {Intrinsic::kgpu_uadd_sat, 2,
     FOLD(clampUnsigned(O.U[0] + O.U[1], O.Width))},
    {Intrinsic::kgpu_usub_sat, 2,
     FOLD(clampUnsigned(O.U[0] - O.U[1], O.Width))},
    {Intrinsic::kgpu_iadd_shr, 2, FOLD((O.S[0] + O.S[1]) >> 1)},
    {Intrinsic::kgpu_isub_shr, 2, FOLD((O.S[0] - O.S[1]) >> 1)},
    {Intrinsic::kgpu_uadd_shr, 2, FOLD((O.U[0] + O.U[1]) >> 1)},
    {Intrinsic::kgpu_usub_shr, 2, FOLD((O.U[0] - O.U[1]) >> 1)},
    {Intrinsic::kgpu_imax, 2, FOLD(std::max(O.S[0], O.S[1]))},
    {Intrinsic::kgpu_imin, 2, FOLD(std::min(O.S[0], O.S[1]))},
    {Intrinsic::kgpu_umax, 2, FOLD(std::max(O.U[0], O.U[1]))},
    {Intrinsic::kgpu_umin, 2, FOLD(std::min(O.U[0], O.U[1]))},
    {Intrinsic::kgpu_mul16, 2, FOLD(int16_t(O.U[0]) * int16_t(O.U[1]))},
    {Intrinsic::kgpu_umul16, 2, FOLD(low16(O.U[0]) * low16(O.U[1]))},
    {Intrinsic::kgpu_umull16, 2, FOLD(low16(O.U[0]) * low16(O.U[1]))},
    {Intrinsic::kgpu_smul24, 2,
     FOLD(SignExtend64<24>(O.U[0]) * SignExtend64<24>(O.U[1]))},
    {Intrinsic::kgpu_umul24, 2,
     FOLD((O.U[0] & 0xFFFFFF) * (O.U[1] & 0xFFFFFF))},
    {Intrinsic::kgpu_mulhi, 2,
     FOLD(Lo_32(O.U[0]) * uint64_t(Lo_32(O.U[1])) >> 32)},
    {Intrinsic::kgpu_mulshi, 2, FOLD(O.S[0] * O.S[1] >> 32)},
    {Intrinsic::kgpu_compose_i64, 2, FOLD(O.U[0] + (O.U[1] << 32))},

    {Intrinsic::kgpu_andg, 3, FOLD((O.U[0] & O.U[1]) | O.U[2])},
    {Intrinsic::kgpu_umad, 3, FOLD(low16(O.U[0]) * low16(O.U[1]) + O.U[2])},
    {Intrinsic::kgpu_imad, 3, FOLD(int16_t(O.U[0]) * int16_t(O.U[1]) + O.U[2])},
    // The middle partial products of a 32-bit multiply, already shifted.
    {Intrinsic::kgpu_umadsh, 3,
     FOLD((low16(O.U[0]) * high16(O.U[1]) << 16) + O.U[2])},
    {Intrinsic::kgpu_mmadsh, 3,
     FOLD((low16(O.U[0]) * int64_t(int16_t(high16(O.U[1]))) << 16) + O.U[2])},
    {Intrinsic::kgpu_msad, 3, sumOfDifferences},
    {Intrinsic::kgpu_ubfe, 3, FOLD(extractField(O, false))},
    {Intrinsic::kgpu_ibfe, 3, FOLD(extractField(O, true))},
    {Intrinsic::kgpu_shlm, 3, FOLD(shiftAndMask(O, true))},
    {Intrinsic::kgpu_shrm, 3, FOLD(shiftAndMask(O, false))},
    {Intrinsic::kgpu_cat, 3, concatenate},
    {Intrinsic::kgpu_bfi, 4, insertField},
};

const Operation *findOperation(unsigned Id) {
  const auto *Found =
      find_if(Operations, [&](const Operation &O) { return O.Id == Id; });
  return Found == std::end(Operations) ? nullptr : Found;
}

} // namespace

bool KGPU::isIntegerIntrinsic(unsigned Id) { return findOperation(Id); }

Constant *KGPU::foldInteger(const ScalarCall &Call) {
  const Operation *Op = findOperation(Call.Id);
  if (!Op || Call.Operands.size() != Op->NumOperands)
    return nullptr;
  Operands O{Call.Result->getIntegerBitWidth(), 0, {}, {}};
  for (unsigned I = 0; I < Op->NumOperands; ++I) {
    const APInt *Value = Call.getInteger(I);
    if (!Value || Value->getBitWidth() > 64)
      return nullptr;
    O.U[I] = Value->getZExtValue();
    O.S[I] = Value->getSExtValue();
    if (I == 0)
      O.SourceWidth = Value->getBitWidth();
  }
  const Result Value = Op->Fold(O);
  return Value ? ConstantInt::get(Call.Result, *Value) : nullptr;
}
