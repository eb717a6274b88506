//===- ConversionBuiltins.cpp - Lower convert_ and as_ functions ----------===//
//
// The hardware converts between 16-bit and 32-bit types with any rounding mode,
// and can saturate. Floats are converted to bytes in two steps. With 64-bit
// integers, rounding and saturation are separate instructions before and after
// the conversion.
//
//===----------------------------------------------------------------------===//

#include "Arith/HalfFloat.h"
#include "Builtins/BuiltinCall.h"
#include "IR/Intrinsics/Conversions.h"

using namespace llvm;
using namespace llvm::KGPU;
using clang::BuiltinElement;

namespace {

// Lowers one conversion call. The constructor reads signedness, saturation and rounding mode once,
// and emit() then picks one of four paths, depending on whether the argument and the result are
// floating-point or integers.
class Conversion {
  const BuiltinCall &C;
  IRBuilder<> &B;
  const bool FromSigned, ToSigned, Saturates;
  // Each path fills in its own default when this is empty: toward zero for integer results, to
  // nearest even for floating-point ones. It is only dereferenced after that default has been
  // handled.
  Optional<KGPURounding> Mode; ///< None: the default of the types.

public:
  explicit Conversion(const BuiltinCall &C);
  Value *emit();

private:
  // IR integer types carry no sign, so the sign of the result has to come from the declared
  // element type. Elements that aren't listed count as unsigned.
  static bool isSignedElement(BuiltinElement E) {
    return E == BuiltinElement::Char || E == BuiltinElement::Short ||
           E == BuiltinElement::Int || E == BuiltinElement::Long;
  }
  Value *integerToInteger();
  Value *createFPToInt(Value *Float);
  Value *floatToInteger32();
  Value *floatToInteger();
  Value *integerToFloat();
  Value *floatToFloat();
  Value *limit(Value *V, const APInt &Bound, CmpInst::Predicate Beyond);
  Value *round(Value *V);
  Value *correctRounding(Value *Float);
  Value *convert(unsigned Id, Value *V, Type *To, bool Saturate,
                 KGPURounding Mode);
};

} // namespace

Conversion::Conversion(const BuiltinCall &C)
    : C(C), B(C.B), FromSigned(C.isSigned()),
      ToSigned(isSignedElement(C.Function.getResultType().Element)),
      Saturates(C.Function.getFamilyName().contains("_sat")) {
  const StringRef Name = C.Function.getFamilyName();
  const std::pair<StringRef, KGPURounding> Suffixes[] = {
      {"_rtz", RoundTowardZero},
      {"_rte", RoundNearestEven},
      {"_rtp", RoundTowardPositive},
      {"_rtn", RoundTowardNegative}};
  // The rounding suffix comes last in the name, whereas "_sat" may have one behind it, as in
  // "_sat_rte". That is why one is matched at the end and the other anywhere.
  for (const auto &[Suffix, Meaning] : Suffixes)
    if (Name.endswith(Suffix))
      Mode = Meaning;
}

Value *Conversion::emit() {
  const bool FromFloat = C.argType(0)->isFPOrFPVectorTy();
  if (C.isFloat())
    return FromFloat ? floatToFloat() : integerToFloat();
  return FromFloat ? floatToInteger() : integerToInteger();
}

/// Replaces values beyond \p Bound with \p Bound.
Value *Conversion::limit(Value *V, const APInt &Bound,
                         CmpInst::Predicate Beyond) {
  // Bound must be as wide as the elements of V. For a vector, the constant is repeated in each
  // element.
  Value *Constant = ConstantInt::get(V->getType(), Bound);
  return B.CreateSelect(B.CreateICmp(Beyond, V, Constant), Constant, V);
}

Value *Conversion::integerToInteger() {
  Value *V = C.arg(0);
  // Without saturation, narrowing keeps the low bits: 300 becomes 44 as an unsigned byte.
  if (!Saturates)
    return B.CreateIntCast(V, C.ResultType, FromSigned);
  const unsigned From = C.argType(0)->getScalarSizeInBits(), To = C.getWidth();
  const auto Limit = [&](const APInt &Bound, CmpInst::Predicate Beyond) {
    V = limit(V, Bound, Beyond);
  };
  // Limits beyond the range of the source type need no comparison.
  if (FromSigned) {
    // A negative value has no unsigned counterpart at any width, so this limit is needed even when
    // widening: a short of -1 becomes 0 as a uint, not 4294967295.
    if (!ToSigned)
      Limit(APInt(From, 0), CmpInst::ICMP_SLT);
    else if (To < From)
      Limit(APInt::getSignedMinValue(To).sext(From), CmpInst::ICMP_SLT);
    // The upper limit only matters when narrowing. An int of 300 becomes 127 as a char and 255 as
    // a uchar. From char to uchar, the limit at 0 is enough.
    if (To < From)
      Limit((ToSigned ? APInt::getSignedMaxValue(To) : APInt::getMaxValue(To))
                .zext(From),
            CmpInst::ICMP_SGT);
  } else if (To < From || (To == From && ToSigned)) {
    // With equal widths, only a signed result can overflow: a uchar of 200 becomes 127 as a char.
    // The comparison has to be unsigned, or 200 would count as negative.
    Limit((ToSigned ? APInt::getSignedMaxValue(To) : APInt::getMaxValue(To))
              .zext(From),
          CmpInst::ICMP_UGT);
  }
  return B.CreateIntCast(V, C.ResultType, FromSigned);
}

Value *Conversion::convert(unsigned Id, Value *V, Type *To, bool Saturate,
                           KGPURounding Mode) {
  return C.call(Id, {To, V->getType()},
                {V, B.getInt1(Saturate), B.getInt8(Mode)});
}

/// Rounds to an integer. Not towards zero, since the conversion does that.
Value *Conversion::round(Value *V) {
  switch (Mode.getValueOr(RoundTowardZero)) {
  case RoundNearestEven:
    return C.call(Intrinsic::kgpu_roundne, V);
  case RoundTowardPositive:
    return C.call(Intrinsic::kgpu_fceil, V);
  case RoundTowardNegative:
    return C.call(Intrinsic::kgpu_floor, V);
  default:
    return V;
  }
}

/// Converts to up to 32 bits in one instruction. Bytes are saturated
/// separately.
Value *Conversion::floatToInteger32() {
  const unsigned Width = C.getWidth();
  // Bytes take a detour through 16 bits. When saturating, the first step already limits to the
  // 16-bit range, so that an unsigned conversion of 70000.0 gives 65535 and then 255.
  Type *To = Width == 8 ? C.ResultType->getWithNewBitWidth(16) : C.ResultType;
  const unsigned Id = getConversionToInteger(
      C.argType(0)->getScalarType()->isHalfTy(), Width, ToSigned);
  Value *V =
      convert(Id, C.arg(0), To, Saturates, Mode.getValueOr(RoundTowardZero));
  if (Width != 8)
    return V;
  // The unsigned case needs no lower limit, because the saturating conversion to 16 bits has
  // already turned negative values into 0.
  if (Saturates && ToSigned)
    V = limit(limit(V, APInt(16, 127), CmpInst::ICMP_SGT),
              APInt(16, -128, true), CmpInst::ICMP_SLT);
  else if (Saturates)
    V = limit(V, APInt(16, 255), CmpInst::ICMP_UGT);
  return B.CreateTrunc(V, C.ResultType);
}

Value *Conversion::createFPToInt(Value *Float) {
  return ToSigned ? B.CreateFPToSI(Float, C.ResultType)
                  : B.CreateFPToUI(Float, C.ResultType);
}

Value *Conversion::floatToInteger() {
  Value *V = C.arg(0);
  // The plain IR casts truncate toward zero, so this case needs no target intrinsic.
  if (!Saturates && Mode.getValueOr(RoundTowardZero) == RoundTowardZero)
    return createFPToInt(V);
  if (C.getWidth() <= 32)
    return floatToInteger32();

  // Many chips flush denormal halves when they round them, but not when they
  // extend them.
  Type *Float = V->getType()->getWithNewType(B.getFloatTy());
  // For a float argument the extension does nothing. Rounding comes before the range checks below,
  // so that they see the value that is converted.
  V = round(B.CreateFPExt(V, Float));
  if (!Saturates)
    return createFPToInt(V);

  // The only half outside the range of 64-bit integers is infinity, which
  // remains infinity as a float.
  const auto Bound = [&](int Exponent) {
    return ConstantFP::get(Float, std::ldexp(1.0, Exponent));
  };
  const APInt Largest =
      ToSigned ? APInt::getSignedMaxValue(64) : APInt::getMaxValue(64);
  const APInt Smallest = ToSigned ? APInt::getSignedMinValue(64) : APInt(64, 0);
  Value *Zero = Constant::getNullValue(Float);
  // -2^63 is itself a valid result, so only smaller values are too low. For unsigned results, 0
  // may count as low, since it gives 0 either way.
  Value *IsLow = ToSigned ? B.CreateFCmpOLT(V, B.CreateFNeg(Bound(63)))
                          : B.CreateFCmpOLE(V, Zero);
  // The largest integers, 2^63 - 1 and 2^64 - 1, have no exact float. The test therefore uses the
  // next power of two, which has one and is already out of range.
  Value *IsHigh = B.CreateFCmpOGE(V, Bound(ToSigned ? 63 : 64));
  // Converts 0 instead of NaNs and of values outside the range.
  Value *IsInRange =
      B.CreateNot(B.CreateOr(B.CreateOr(IsLow, IsHigh), B.CreateFCmpUNO(V, V)));
  // The replacement has to precede the cast, whose result is poison for NaNs and values out of
  // range.
  V = B.CreateSelect(IsInRange, V, Zero);
  V = createFPToInt(V);
  // A NaN fails the ordered comparisons, so neither select replaces its 0.
  V = B.CreateSelect(IsHigh, ConstantInt::get(C.ResultType, Largest), V);
  return B.CreateSelect(IsLow, ConstantInt::get(C.ResultType, Smallest), V);
}

Value *Conversion::integerToFloat() {
  Value *V = C.arg(0);
  const unsigned From = C.argType(0)->getScalarSizeInBits();
  const bool IsHalf = C.ResultType->getScalarType()->isHalfTy();
  // A half has 11 significant bits and a float has 24, so bytes always fit into the former and
  // 16-bit integers into the latter. The rounding mode then makes no difference.
  const bool IsExact = IsHalf ? From == 8 : From <= 16;
  if (IsExact || Mode.getValueOr(RoundNearestEven) == RoundNearestEven)
    return FromSigned ? B.CreateSIToFP(V, C.ResultType)
                      : B.CreateUIToFP(V, C.ResultType);
  if (From == 64) {
    Type *Float = C.ResultType->getWithNewType(B.getFloatTy());
    Value *Result = correctRounding(FromSigned ? B.CreateSIToFP(V, Float)
                                               : B.CreateUIToFP(V, Float));
    // Rounding twice in the same direction gives the same half as rounding once, because each half
    // is also a float.
    return IsHalf ? convert(Intrinsic::kstr_f322f16, Result, C.ResultType,
                            false, *Mode)
                  : Result;
  }
  // Indexed by half result, 32-bit argument and signed argument. Only 16-bit and 32-bit arguments
  // get here.
  const unsigned Ids[2][2][2] = {
      {{Intrinsic::kstr_u162f32, Intrinsic::kstr_s162f32},
       {Intrinsic::kstr_u322f32, Intrinsic::kstr_s322f32}},
      {{Intrinsic::kstr_u162f16, Intrinsic::kstr_s162f16},
       {Intrinsic::kstr_u322f16, Intrinsic::kstr_s322f16}}};
  return convert(Ids[IsHalf][From == 32][FromSigned], V, C.ResultType, false,
                 *Mode);
}

/// \p Float is the 64-bit argument, rounded to nearest. Replaces it with the
/// adjacent float if it was rounded in the wrong direction.
Value *Conversion::correctRounding(Value *Float) {
  Value *V = C.arg(0);
  Type *Integer = V->getType(), *Bits = Integer->getWithNewBitWidth(32);
  // Converts Float back, unless it has been rounded up to 2^63 or 2^64, which
  // is out of range.
  Value *IsBeyond = B.CreateFCmpOGE(
      Float,
      ConstantFP::get(Float->getType(), std::ldexp(1.0, FromSigned ? 63 : 64)));
  Value *Inside =
      B.CreateSelect(IsBeyond, Constant::getNullValue(Float->getType()), Float);
  Value *Back = FromSigned ? B.CreateFPToSI(Inside, Integer)
                           : B.CreateFPToUI(Inside, Integer);
  // If Float is beyond the range, Back is only the conversion of 0 and says nothing, so IsBeyond
  // has to decide. The ulong 2^64 - 1 becomes 2^64 this way, and rounding toward zero steps down
  // to 2^64 - 2^40.
  Value *IsAbove = B.CreateOr(IsBeyond, FromSigned ? B.CreateICmpSGT(Back, V)
                                                   : B.CreateICmpUGT(Back, V));
  Value *IsBelow = B.CreateNot(B.CreateOr(IsAbove, B.CreateICmpEQ(Back, V)));

  // Incrementing the bits of a float increases its magnitude.
  Value *IsNegative = B.CreateICmpSLT(V, Constant::getNullValue(Integer));
  // The signed comparison above would take an unsigned argument from 2^63 on for a negative one.
  if (!FromSigned)
    IsNegative = Constant::getNullValue(IsNegative->getType());
  // Outward moves away from zero, Inward toward it. An argument of 0 converts exactly, so the step
  // from the bits of 0 is never selected.
  Value *Outward = ConstantInt::get(Bits, 1),
        *Inward = ConstantInt::getSigned(Bits, -1);
  Value *Step;
  if (*Mode == RoundTowardPositive)
    Step = B.CreateSelect(IsNegative, Inward, Outward);
  else if (*Mode == RoundTowardNegative)
    Step = B.CreateSelect(IsNegative, Outward, Inward);
  else
    Step = Inward;
  // Toward zero, a float is wrong if its magnitude is too large. -16777219 becomes -16777220,
  // which lies below it, and the step inward gives -16777218.
  Value *IsWrong = *Mode == RoundTowardPositive ? IsBelow
                   : *Mode == RoundTowardNegative
                       ? IsAbove
                       : B.CreateSelect(IsNegative, IsBelow, IsAbove);
  Value *Moved = B.CreateAdd(B.CreateBitCast(Float, Bits), Step);
  return B.CreateSelect(IsWrong, B.CreateBitCast(Moved, Float->getType()),
                        Float);
}

Value *Conversion::floatToFloat() {
  Value *V = C.arg(0);
  if (V->getType() == C.ResultType)
    return V;
  // Each half is also a float, so the rounding mode has no effect here.
  if (C.ResultType->getScalarType()->isFloatTy())
    return B.CreateFPExt(V, C.ResultType);
  // An empty Mode doesn't equal RoundNearestEven, so only an explicit "_rte" takes this path.
  // Without a suffix, the plain truncation below is used.
  if (C.Options.KeepHalfDenormals && Mode == RoundNearestEven)
    return C.forEachElement([&](ArrayRef<Value *> Element) {
      return C.callPlain(Intrinsic::kgpu_f2hpd,
                         {Element[0], B.getInt32(RoundNearestEven)});
    });
  if (Mode.getValueOr(RoundNearestEven) == RoundNearestEven)
    return B.CreateFPTrunc(V, C.ResultType);
  return convert(Intrinsic::kstr_f322f16, V, C.ResultType, false, *Mode);
}

Value *KGPU::emitConversion(const BuiltinCall &C) {
  return Conversion(C).emit();
}

/// Converts a vector between three and four elements, of which the last is
/// undefined.
static Value *resize(IRBuilder<> &B, Value *V, unsigned Count) {
  const int Elements[] = {0, 1, 2, UndefMaskElem};
  return B.CreateShuffleVector(V, makeArrayRef(Elements).take_front(Count));
}

Value *KGPU::emitReinterpretation(const BuiltinCall &C) {
  IRBuilder<> &B = C.B;
  const auto *From = dyn_cast<FixedVectorType>(C.argType(0));
  const auto *To = dyn_cast<FixedVectorType>(C.ResultType);
  const bool FromThree = From && From->getNumElements() == 3,
             ToThree = To && To->getNumElements() == 3;
  // If both or neither have three elements, the sizes already match, as a bitcast requires.
  // Otherwise the side with three is treated as having four: int4 becomes float4 and then loses
  // its last element.
  if (FromThree == ToThree)
    return B.CreateBitCast(C.arg(0), C.ResultType);
  Value *V = FromThree ? resize(B, C.arg(0), 4) : C.arg(0);
  if (!ToThree)
    return B.CreateBitCast(V, C.ResultType);
  return resize(
      B, B.CreateBitCast(V, FixedVectorType::get(To->getElementType(), 4)), 3);
}
