//===- PowerBuiltins.cpp - Lower powers with a known base or exponent -----===//
//
// A general power takes some 80 instructions. Small exponents need a few
// multiplications, and powers of 2 a single instruction:
//
//   pow(x, 3)    =>  x * x * x
//   pow(x, 1.5)  =>  x * sqrt(x)
//   pow(0.5, x)  =>  exp2(-x)
//
// Exponents are often variables, parameters of functions or the induction
// variable of a short loop. So CallMotion.cpp tests the calls of the library
// again when it has inlined functions. Without this, pow(x, p) with a p of 3
// runs 6 times as long.
//
//===----------------------------------------------------------------------===//

#include "Builtins/BuiltinCall.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/StringSwitch.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace llvm::KGPU;
using namespace llvm::PatternMatch;

/// Emits the function \p Name, which has a single argument.
static Value *emitFunction(const BuiltinCall &C, StringRef Name, Value *X) {
  const BuiltinEmitter Emit = findBuiltinEmitter(Name);
  return (Emit ? Emit : emitLibraryCall)(
      {C.Options, C.B,
       *clang::findBuiltinFamily(Name)->getFunctions(/*Is64Bit=*/false).begin(),
       X, C.ResultType});
}

//===----------------------------------------------------------------------===//
// Known exponents
//===----------------------------------------------------------------------===//

/// The largest exponents to expand. Each multiplication adds an error of 0.5 to
/// 1 ULP, and pow may be wrong by 16. The reciprocal of negative exponents has
/// an error, too.
static constexpr int64_t MaxExponent = 16, MaxNegativeExponent = 8;

/// Returns the value of \p V if it is a constant integer within these limits.
static Optional<int64_t> getSmallExponent(const Value *V) {
  const APInt *IntValue;
  const APFloat *FloatValue;
  APSInt Exponent(32, /*isUnsigned=*/false);
  bool IsExact = false;
  if (match(V, m_APInt(IntValue)))
    Exponent = IntValue->sextOrTrunc(32);
  else if (!match(V, m_APFloat(FloatValue)) ||
           FloatValue->convertToInteger(Exponent, APFloat::rmTowardZero,
                                        &IsExact) != APFloat::opOK)
    return None;
  const int64_t Result = Exponent.getExtValue();
  return -MaxNegativeExponent <= Result && Result <= MaxExponent
             ? Optional<int64_t>(Result)
             : None;
}

/// Emits \p Factor to the power of \p Exponent, by repeated squaring.
static Value *emitIntegerPower(IRBuilder<> &B, Value *Factor,
                               uint64_t Exponent) {
  Value *Result = nullptr;
  for (; Exponent; Exponent >>= 1) {
    if (Exponent & 1)
      Result = Result ? B.CreateFMul(Result, Factor) : Factor;
    if (Exponent > 1)
      Factor = B.CreateFMul(Factor, Factor);
  }
  return Result;
}

/// Lowers powers with the exponents 0.5, 1.5 and 2.5, also negative, to a
/// square root and multiplications. Returns null for all other exponents.
static Value *emitPowerOfRoot(const BuiltinCall &C) {
  constexpr int MaxRoots = 5;
  const APFloat *Exponent;
  if (!match(C.arg(1), m_APFloat(Exponent)))
    return nullptr;
  const APFloat Size = abs(*Exponent);
  int Roots = 1;
  while (Roots <= MaxRoots && !Size.isExactlyValue(Roots / 2.0))
    Roots += 2;
  if (Roots > MaxRoots)
    return nullptr;
  IRBuilder<> &B = C.B;
  Value *X = B.CreateFPExt(C.arg(0), getFloatType(C.ResultType));
  const bool Divides = Exponent->isNegative();
  Value *Root = C.call(Divides ? Intrinsic::kgpu_rsq : Intrinsic::sqrt, X);
  Value *Result = Root;
  if (Roots > 1)
    Result = B.CreateFMul(
        Root,
        emitIntegerPower(B, Divides ? B.CreateFMul(Root, Root) : X, Roots / 2));
  // pow(-0, 0.5) is +0 and pow(-INFINITY, 0.5) is INFINITY, unlike the roots.
  if (!C.Options.RelaxedMath) {
    Result = C.call(Intrinsic::fabs, Result);
    Type *Ty = X->getType();
    Result = B.CreateSelect(
        B.CreateFCmpOEQ(X, ConstantFP::getInfinity(Ty, /*Negative=*/true)),
        Divides ? Constant::getNullValue(Ty) : ConstantFP::getInfinity(Ty),
        Result);
  }
  return B.CreateFPTrunc(Result, C.ResultType);
}

/// Lowers pow(x, 1.0f / 3) to a cube root. Returns null for other exponents.
static Value *emitPowerOfThird(const BuiltinCall &C) {
  constexpr float Third = 1.0f / 3;
  const APFloat *Exponent;
  if (!C.ResultType->getScalarType()->isFloatTy() ||
      !match(C.arg(1), m_APFloat(Exponent)) || !Exponent->isExactlyValue(Third))
    return nullptr;
  IRBuilder<> &B = C.B;
  Value *X = C.arg(0), *Size = C.call(Intrinsic::fabs, X);
  Value *Root = emitFunction(C, "cbrt", Size);
  if (!C.Options.RelaxedMath) {
    // The exponent isn't exactly 1/3, which changes the result by up to 15 ULP:
    // by the factor 1 + ln(x) * (exponent - 1/3). For 0, the logarithm is
    // infinite.
    Value *Logarithm =
        C.call(Intrinsic::kgpu_max,
               {C.call(Intrinsic::log2, Size), C.getConstant(-126)});
    Value *Change = B.CreateFMul(
        Logarithm, C.getConstant((Third - 1.0 / 3) * numbers::ln2));
    Root = B.CreateFAdd(Root, B.CreateFMul(Root, Change));
  }
  // pow(-INFINITY, y) is INFINITY.
  Value *IsNegative =
      B.CreateAnd(B.CreateFCmpOLT(X, C.getConstant(0)),
                  B.CreateFCmpONE(Size, ConstantFP::getInfinity(C.ResultType)));
  return B.CreateSelect(IsNegative, ConstantFP::getNaN(C.ResultType), Root);
}

/// Returns null unless the exponent is a small integer, half of one, or 1/3.
static Value *emitSmallPower(const BuiltinCall &C) {
  const Optional<int64_t> Exponent = getSmallExponent(C.arg(1));
  if (!Exponent) {
    Value *Power = emitPowerOfRoot(C);
    return Power ? Power : emitPowerOfThird(C);
  }
  Value *X = C.arg(0);
  // pow(x, 0) is 1 even if x is a NaN.
  if (*Exponent == 0)
    return C.getConstant(1);
  // Up to one multiplication is as accurate in half precision.
  if (*Exponent != 1 && *Exponent != 2)
    X = C.B.CreateFPExt(X, getFloatType(X->getType()));
  // The power itself could overflow or underflow where the result doesn't, so
  // the reciprocal comes first.
  if (*Exponent < 0)
    X = C.call(Intrinsic::kgpu_rcp, X);
  X = emitIntegerPower(C.B, X, std::abs(*Exponent));
  return C.B.CreateFPTrunc(X, C.ResultType);
}

/// powr is like pow, except for negative bases and an exponent of 0.
static Value *emitSmallPositivePower(const BuiltinCall &C) {
  const APFloat *Exponent;
  Value *Power = match(C.arg(1), m_APFloat(Exponent)) && !Exponent->isZero()
                     ? emitSmallPower(C)
                     : nullptr;
  if (!Power)
    return nullptr;
  Type *Ty = C.ResultType;
  return C.B.CreateSelect(
      C.B.CreateFCmpOLT(C.arg(0), Constant::getNullValue(Ty)),
      ConstantFP::getNaN(Ty), C.call(Intrinsic::fabs, Power));
}

//===----------------------------------------------------------------------===//
// Known bases
//===----------------------------------------------------------------------===//

/// Emits pow(-1, x): 1 or -1, and a NaN if x isn't an integer.
static Value *emitAlternatingSign(const BuiltinCall &C, Value *X) {
  IRBuilder<> &B = C.B;
  const auto IsWhole = [&](Value *V) {
    return B.CreateFCmpOEQ(C.call(Intrinsic::kgpu_trunc, V), V);
  };
  Value *Half = B.CreateFMul(X, ConstantFP::get(X->getType(), 0.5));
  return B.CreateSelect(
      IsWhole(X),
      B.CreateSelect(IsWhole(Half), C.getConstant(1), C.getConstant(-1)),
      ConstantFP::getNaN(C.ResultType));
}

/// Returns null unless the base is -1, 10, 2, 4, 16 or the reciprocal of a
/// power of 2 among these.
static Value *emitPowerOfKnownBase(const BuiltinCall &C) {
  const APFloat *Base;
  if (!match(C.arg(0), m_APFloat(Base)) || !Base->isFiniteNonZero())
    return nullptr;
  if (Base->isExactlyValue(-1) && C.Function.getFamilyName() == "__cl_pow")
    return emitAlternatingSign(C, C.arg(1));
  if (Base->isNegative())
    return nullptr;
  // The product of the exponent and the logarithm has to be exact.
  const int Logarithm = ilogb(*Base);
  const bool IsPowerOf2 =
      isPowerOf2_32(std::abs(Logarithm)) && std::abs(Logarithm) <= 4 &&
      scalbn(*Base, -Logarithm, APFloat::rmTowardZero).isExactlyValue(1);
  if (!IsPowerOf2 && !Base->isExactlyValue(10))
    return nullptr;
  Value *Exponent = C.arg(1);
  if (Exponent->getType()->isIntOrIntVectorTy())
    Exponent = C.B.CreateSIToFP(Exponent, C.ResultType);
  if (!IsPowerOf2)
    return emitFunction(C, "exp10", Exponent);
  if (Logarithm != 1)
    Exponent = C.B.CreateFMul(Exponent,
                              ConstantFP::get(Exponent->getType(), Logarithm));
  return emitFunction(C, "exp2", Exponent);
}

//===----------------------------------------------------------------------===//
// Lowering
//===----------------------------------------------------------------------===//

/// Returns null if neither the base nor the exponent allows anything faster
/// than a call.
static Value *emitKnownPower(const BuiltinCall &C) {
  Value *Power = C.Function.getFamilyName() == "powr"
                     ? emitSmallPositivePower(C)
                     : emitSmallPower(C);
  return Power ? Power : emitPowerOfKnownBase(C);
}

Value *KGPU::emitPower(const BuiltinCall &C) {
  Value *Power = emitKnownPower(C);
  return Power ? Power : emitLibraryCall(C);
}

/// Returns the built-in function whose body \p Call calls, if that is a power.
static const clang::BuiltinFunction *findPower(const CallInst &Call) {
  const Function *F = Call.getCalledFunction();
  if (!F || !F->isDeclaration() || F->isIntrinsic())
    return nullptr;
  const StringRef Name =
      StringSwitch<StringRef>(F->getName())
          .Cases("_Z8__cl_powff", "_Z10__fast_powff", "_Z8__cl_powff")
          .Cases("_Z4pownfi", "_Z11__fast_pownfi", "_Z4pownfi")
          .Case("_Z4powrff", "_Z4powrff")
          .Default("");
  return Name.empty() ? nullptr : clang::findBuiltinFunction(Name);
}

/// Emits \p X to the power of \p Exponent, an integer of at most \p Max. Once
/// loops are unrolled, the selects fold.
static Value *emitVariablePower(IRBuilder<> &B, Value *X, Value *Exponent,
                                uint64_t Max) {
  Constant *One = ConstantFP::get(X->getType(), 1);
  Value *Result = One;
  for (uint64_t Bit = 1; Bit <= Max; Bit *= 2) {
    Value *IsSet = B.CreateIsNotNull(
        B.CreateAnd(Exponent, ConstantInt::get(Exponent->getType(), Bit)));
    Result = B.CreateFMul(B.CreateSelect(IsSet, X, One), Result);
    X = B.CreateFMul(X, X);
  }
  return Result;
}

Value *KGPU::expandPower(CallInst &Call, ScalarEvolution &SE) {
  const clang::BuiltinFunction *Power = findPower(Call);
  if (!Power)
    return nullptr;
  IRBuilder<> B(&Call);
  B.setFastMathFlags(Call.getFastMathFlags());
  BuiltinOptions Options;
  Options.RelaxedMath = Call.getCalledFunction()->getName().contains("fast");
  const SmallVector<Value *, 2> Arguments(Call.args());
  if (Value *Known =
          emitKnownPower({Options, B, *Power, Arguments, Call.getType()}))
    return Known;
  Value *Exponent = Call.getArgOperand(1), *Whole = Exponent;
  if (Power->getFamilyName() == "powr" || isa<Constant>(Exponent) ||
      !(Exponent->getType()->isIntegerTy() ||
        match(Exponent, m_SIToFP(m_Value(Whole))) ||
        match(Exponent, m_UIToFP(m_Value(Whole)))))
    return nullptr;
  const APInt Max = SE.getUnsignedRangeMax(SE.getSCEV(Whole));
  // A signed comparison is 0 or -1.
  if (Max.uge(MaxExponent) || (Max.isNegative() && !isa<UIToFPInst>(Exponent)))
    return nullptr;
  return emitVariablePower(B, Call.getArgOperand(0), Whole, Max.getZExtValue());
}

const Value *KGPU::getExponent(const CallInst &Call) {
  return findPower(Call) ? Call.getArgOperand(1) : nullptr;
}
