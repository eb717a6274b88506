//===- TargetFloat.cpp - APFloat arithmetic as on the GPU -----------------===//

#include "Arith/TargetFloat.h"
#include "Arith/PavixALU.h"
#include "IR/KContext.h"
#include "Support/Recovery.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

// Folds APFloat values with the rules of the GPU where the context asks for it and the type is
// single or half. Comparisons and casts to half pass through the ALU emulation, while arithmetic
// uses APFloat and flushes denormals around each operation. The option turns off the special
// treatment in comparisons and arithmetic; the conversions at the end don't consult it.
static cl::opt<bool>
    UseTargetIndependentMath("use-target-independent-math", cl::init(false),
                             cl::desc("Use target independent math emulation"));

static bool isSingle(const fltSemantics &S) {
  // APFloat has one object for each format, so comparing addresses identifies it.
  return &S == &APFloat::IEEEsingle();
}
static bool isHalf(const fltSemantics &S) { return &S == &APFloat::IEEEhalf(); }

bool KGPU::hasTargetMath(const fltSemantics &Semantics,
                         const KContext &Context) {
  return Context.hasTargetSpecificMath() && !UseTargetIndependentMath &&
         (isSingle(Semantics) || isHalf(Semantics));
}

/// Converts to KGPURounding. Modes that the GPU doesn't have round toward zero.
static uint8_t getRoundingByte(RoundingMode Mode) {
  switch (Mode) {
  case RoundingMode::NearestTiesToEven:
    return RoundNearestEven;
  case RoundingMode::TowardPositive:
    return RoundTowardPositive;
  case RoundingMode::TowardNegative:
    return RoundTowardNegative;
  default:
    return RoundTowardZero;
  }
}

// APFloat::convert() writes through its last argument, so a local variable stands in when the
// caller doesn't want that information.
static APFloat convertIEEE(APFloat X, const fltSemantics &To,
                           bool *LosesInfo = nullptr) {
  bool Lost;
  X.convert(To, RoundingMode::NearestTiesToEven, LosesInfo ? LosesInfo : &Lost);
  return X;
}

float KGPU::convertToSingle(const APFloat &X) {
  // A double is rounded to the nearest single, ties to even.
  return convertIEEE(X, APFloat::IEEEsingle()).convertToFloat();
}

static APFloat makeHalf(kfloat16 X) {
  return APFloat(APFloat::IEEEhalf(), APInt(16, X.bits));
}

APFloat::cmpResult KGPU::compare(const APFloat &L, const APFloat &R,
                                 const KContext &Context) {
  if (!hasTargetMath(L.getSemantics(), Context))
    return L.compare(R);
  // Both operands become singles before denormals are flushed. A half denormal such as 2^-24 is a
  // normal single, so it keeps its value in the comparison.
  const float A = convertToSingle(L), B = convertToSingle(R);
  const auto Holds = [&](PavixALU::Mk3::Condition C) {
    return PavixALU::Mk3::cmps_f32(A, B, false, C, true);
  };
  if (Holds(PavixALU::Mk3::Greater))
    return APFloat::cmpGreaterThan;
  if (Holds(PavixALU::Mk3::Equal))
    return APFloat::cmpEqual;
  // If none of the three relations holds, an operand is NaN.
  return Holds(PavixALU::Mk3::Less) ? APFloat::cmpLessThan
                                    : APFloat::cmpUnordered;
}

static void flushDenormal(APFloat &X) {
  if (X.isDenormal())
    X = APFloat::getZero(X.getSemantics(), X.isNegative());
}

APFloat KGPU::apply(FloatOperation Operation, APFloat L, APFloat R,
                    const KContext &Context) {
  // Halves are divided in single precision, where their denormals are normal.
  const bool Flush = hasTargetMath(L.getSemantics(), Context) &&
                     !(isHalf(L.getSemantics())
                           ? Context.getCompileFlags().KeepHalfDenormals ||
                                 Operation == FloatOperation::Divide
                           : Context.getCompileFlags().KeepFloatDenormals);
  // Operands have to be flushed before the operation: two singles of 2^-127 would add up to the
  // normal 2^-126, but give 0 with flushing.
  if (Flush) {
    flushDenormal(L);
    flushDenormal(R);
  }
  constexpr RoundingMode Rounding = RoundingMode::NearestTiesToEven;
  switch (Operation) {
  case FloatOperation::Add:
    L.add(R, Rounding);
    break;
  case FloatOperation::Subtract:
    L.subtract(R, Rounding);
    break;
  case FloatOperation::Multiply:
    L.multiply(R, Rounding);
    break;
  case FloatOperation::Divide:
    L.divide(R, Rounding);
    break;
  }
  if (Flush)
    flushDenormal(L);
  return L;
}

// X has to be a single, as convertToFloat() requires. The rounding mode comes from the compile
// flags rather than from the caller.
APFloat KGPU::convertSingleToHalf(const APFloat &X, const KContext &Context) {
  const uint8_t Rounding =
      getRoundingByte(Context.getCompileFlags().F2HRounding);
  return makeHalf(
      PavixALU::Mk3::f32_2_f16(X.convertToFloat(), false, Rounding));
}

APSInt KGPU::convertToInteger(const APFloat &X, unsigned Width, bool IsSigned) {
  // A byte is converted in 16 bits first, so 300.0 becomes 300 and then 44, not the largest byte.
  // NaN becomes 0.
  APSInt Result(std::max(Width, 16u), !IsSigned);
  bool IsExact;
  X.convertToInteger(Result, RoundingMode::TowardZero, &IsExact);
  return Result.trunc(Width);
}
