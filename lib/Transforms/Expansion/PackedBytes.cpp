//===- PackedBytes.cpp - Expand operations on packed bytes ----------------===//
//
// Lowers intrinsics that handle a 32-bit word as four bytes:
//
// - pack: truncates or clamps four integers to bytes, and combines these.
// - unpack: extends the bytes to four integers.
// - msad: adds the absolute differences between the bytes of two words to a
//   third operand, and saturates. Skips bytes that are 0 in the first word.
//
//===----------------------------------------------------------------------===//

#include "Transforms/Expansion/ExpandedCall.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Argument 0 of a pack operation: whether it truncates its operands or clamps
/// them to the range of a byte.
enum PackMode { KeepLowBits, Unsigned, Signed };

/// Clamps \p Number to the range of an unsigned or signed byte.
static Value *clampToByte(ExpandedCall &E, Value *Number, uint64_t Mode) {
  if (Mode == KeepLowBits)
    return Number;
  Type *T = Number->getType();
  const int Min = Mode == Signed ? -128 : 0, Max = Mode == Signed ? 127 : 255;
  Number =
      E.call(Intrinsic::kgpu_imin, {Number, ConstantInt::getSigned(T, Max)}, T);
  return E.call(Intrinsic::kgpu_imax, {Number, ConstantInt::getSigned(T, Min)},
                T);
}

/// The first operand becomes the lowest byte. One instruction concatenates two
/// halves of a word, first the even operands and then the odd ones.
static Value *lowerPack(ExpandedCall &E) {
  const uint64_t Mode = cast<ConstantInt>(E.arg(0))->getZExtValue();
  SmallVector<Value *, 4> Numbers;
  for (unsigned N = 1; N <= 4; ++N)
    Numbers.push_back(clampToByte(E, E.arg(N), Mode));
  IRBuilder<> &B = E.B;
  Type *T = Numbers[0]->getType(), *Word = B.getInt32Ty();
  const auto Concatenate = [&](Value *High, Value *Low) {
    return E.call(Intrinsic::kgpu_cat, {High, Low, B.getInt32(0)}, T);
  };
  Value *Even = Concatenate(Numbers[2], Numbers[0]),
        *Odd = Concatenate(Numbers[3], Numbers[1]);
  constexpr uint32_t EvenBytes = 0x00FF00FF;
  Odd = E.call(Intrinsic::kgpu_shlm,
               {B.getInt32(8), Odd, B.getInt32(~EvenBytes)}, {Word, Word});
  return E.call(Intrinsic::kgpu_andg, {B.getInt32(EvenBytes), Even, Odd},
                {Word, Word});
}

static Value *lowerUnpack(ExpandedCall &E) {
  enum { SignedBytes = 1 };
  IRBuilder<> &B = E.B;
  const bool IsSigned =
      cast<ConstantInt>(E.arg(0))->getZExtValue() == SignedBytes;
  auto *T = cast<FixedVectorType>(E.Call.getType());
  Value *Numbers = UndefValue::get(T);
  for (unsigned N = 0; N != 4; ++N) {
    Value *Number = IsSigned
                        ? B.CreateAShr(B.CreateShl(E.arg(1), 24 - 8 * N), 24)
                        : B.CreateAnd(B.CreateLShr(E.arg(1), 8 * N), 0xFF);
    Numbers = B.CreateInsertElement(
        Numbers, B.CreateTrunc(Number, T->getElementType()), N);
  }
  return Numbers;
}

/// Adds the absolute differences of bytes to argument 2, except where the byte
/// of the first operand is 0. The result saturates.
static Value *lowerMaskedDifferences(ExpandedCall &E) {
  IRBuilder<> &B = E.B;
  Type *T = E.Call.getType();
  constexpr unsigned DifferenceMode = 3;
  Value *Sum = E.arg(2);
  const auto GetByte = [&](Value *V, unsigned N) {
    return B.CreateAnd(B.CreateLShr(V, 8 * N), 0xFF);
  };
  for (unsigned N = 0; N != 4; ++N) {
    Value *Reference = GetByte(E.arg(0), N);
    Value *Other =
        B.CreateSelect(B.CreateIsNull(Reference), Constant::getNullValue(T),
                       GetByte(E.arg(1), N));
    Sum = E.call(Intrinsic::kgpu_sad,
                 {Reference, Other, Sum, B.getInt32(DifferenceMode)}, T);
  }
  return B.CreateSelect(B.CreateICmpULT(Sum, E.arg(2)),
                        Constant::getAllOnesValue(T), Sum);
}

ArrayRef<LoweringRow> KGPU::getPackedByteLowerings() {
  static constexpr LoweringRow Rows[] = {
      {Intrinsic::kgpu_pack_v4i16_to_i32, lowerPack},
      {Intrinsic::kgpu_pack_v4i32_to_i32, lowerPack},
      {Intrinsic::kgpu_unpack_i32_to_v4i16, lowerUnpack},
      {Intrinsic::kgpu_unpack_i32_to_v4i32, lowerUnpack},
      {Intrinsic::kgpu_msad, lowerMaskedDifferences},
  };
  return Rows;
}
