//===- PackedBytes.cpp - Four small numbers in a word ---------------------===//

#include "Transforms/Expansion/ExpandedCall.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Argument 0 says how the numbers are cut: not, as unsigned or as signed
/// bytes.
enum PackMode { KeepLowBits, Unsigned, Signed };

/// As an unsigned or a signed byte, as near as it gets.
static Value *limit(ExpandedCall &E, Value *Number, uint64_t Mode) {
  if (Mode == KeepLowBits)
    return Number;
  Type *T = Number->getType();
  const int Least = Mode == Signed ? -128 : 0,
            Most = Mode == Signed ? 127 : 255;
  Number = E.call(Intrinsic::kgpu_imin,
                  {Number, ConstantInt::getSigned(T, Most)}, T);
  return E.call(Intrinsic::kgpu_imax,
                {Number, ConstantInt::getSigned(T, Least)}, T);
}

/// The first number goes into the lowest byte. Halves of a word are joined at
/// once, so the even numbers meet there, and the odd ones.
static Value *lowerPack(ExpandedCall &E) {
  const uint64_t Mode = cast<ConstantInt>(E.arg(0))->getZExtValue();
  SmallVector<Value *, 4> Numbers;
  for (unsigned N = 1; N <= 4; ++N)
    Numbers.push_back(limit(E, E.arg(N), Mode));
  IRBuilder<> &B = E.B;
  Type *T = Numbers[0]->getType(), *Word = B.getInt32Ty();
  const auto Join = [&](Value *High, Value *Low) {
    return E.call(Intrinsic::kgpu_cat, {High, Low, B.getInt32(0)}, T);
  };
  Value *Even = Join(Numbers[2], Numbers[0]),
        *Odd = Join(Numbers[3], Numbers[1]);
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

/// The sum of the differences between bytes. Where the first operand has none,
/// they don't count. A sum that is too large stays at the end of the range.
static Value *lowerMaskedDifferences(ExpandedCall &E) {
  IRBuilder<> &B = E.B;
  Type *T = E.Call.getType();
  constexpr unsigned SizeOfDifference = 3;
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
                 {Reference, Other, Sum, B.getInt32(SizeOfDifference)}, T);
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
