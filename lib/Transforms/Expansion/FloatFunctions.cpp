//===- FloatFunctions.cpp - Expand hyperbolic and arc functions -----------===//
//
// Replaces calls of floating-point functions for which the GPU has no
// instruction:
//
// - sinh, cosh and tanh with formulas of exp2
// - asin, acos and atan with polynomials
// - the flush of denormal 16-bit values to 0 with integer operations
//
//===----------------------------------------------------------------------===//

#include "Transforms/Expansion/ExpandedCall.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {
/// Emits arithmetic on values of type \p T.
struct Arithmetic {
  Arithmetic(ExpandedCall &E, Type *T) : E(E), B(E.B), T(T) {}

  Constant *number(double V) const { return ConstantFP::get(T, V); }
  Value *call(unsigned Id, ArrayRef<Value *> Operands) {
    return E.call(Id, Operands, T);
  }
  Value *absolute(Value *X) {
    return call(Intrinsic::kgpu_absneg, {X, B.getInt32(0)});
  }
  Value *negate(Value *X) {
    return call(Intrinsic::kgpu_absneg, {X, B.getInt32(1)});
  }
  /// Horner's method; \p Coefficients begins with that of the highest power.
  Value *polynomial(Value *X, ArrayRef<double> Coefficients) {
    Value *Sum = number(Coefficients.front());
    for (double F : Coefficients.drop_front())
      Sum = B.CreateFAdd(B.CreateFMul(Sum, X), number(F));
    return Sum;
  }
  /// The arc cosine of \p X, which has to be between 0 and 1.
  Value *arcCosine(Value *X) {
    Value *Root = B.CreateUnaryIntrinsic(Intrinsic::sqrt,
                                         B.CreateFAdd(number(1), negate(X)));
    return B.CreateFMul(
        polynomial(X, {-0.018729299306869507, 0.07426099479198456,
                       -0.2121143937110901, 1.5707287788391113}),
        Root);
  }

  ExpandedCall &E;
  IRBuilder<> &B;
  Type *const T;
};
} // namespace

static constexpr double Pi = 3.1415927410125732, HalfPi = 1.5707963705062866;

template <unsigned Id> static Value *lowerHyperbolic(ExpandedCall &E) {
  IRBuilder<> &B = E.B;
  Value *X = E.arg(0);
  Arithmetic A(E, X->getType());
  constexpr double Log2E = 1.4426950216293335;
  const auto Power = [&](double Factor) {
    return B.CreateUnaryIntrinsic(Intrinsic::exp2,
                                  B.CreateFMul(X, A.number(Factor)));
  };
  Value *Up = Power(Log2E), *Down = Power(-Log2E);
  if (Id == Intrinsic::kgpu_hsin)
    return B.CreateFMul(B.CreateFSub(Up, Down), A.number(0.5));
  if (Id == Intrinsic::kgpu_hcos)
    return B.CreateFMul(B.CreateFAdd(Up, Down), A.number(0.5));
  Value *Inverse = A.call(Intrinsic::kgpu_rcp, B.CreateFAdd(Up, Down));
  // For large operands the sum is infinite, and the result -1 or 1.
  Value *Limit = B.CreateSelect(B.CreateFCmpOLT(X, A.number(0)), A.number(-1),
                                A.number(1));
  return B.CreateSelect(B.CreateFCmpOEQ(Inverse, A.number(0)), Limit,
                        B.CreateFMul(B.CreateFSub(Up, Down), Inverse));
}

static Value *lowerArcCosine(ExpandedCall &E) {
  Value *X = E.arg(0);
  Arithmetic A(E, X->getType());
  Value *Angle = A.arcCosine(A.absolute(X));
  return E.B.CreateSelect(E.B.CreateFCmpOGE(X, A.number(0)), Angle,
                          E.B.CreateFSub(A.number(Pi), Angle));
}

/// Computes in single precision, also for halves. The result for tiny operands
/// is the operand.
static Value *lowerArcSine(ExpandedCall &E) {
  IRBuilder<> &B = E.B;
  Value *X = E.arg(0);
  Type *T = X->getType(), *FullTy = T->getWithNewType(B.getFloatTy());
  Value *Full = B.CreateFPExt(X, FullTy);
  Arithmetic A(E, FullTy);
  Value *Magnitude = A.absolute(Full);
  Value *Angle = B.CreateFSub(A.number(HalfPi), A.arcCosine(Magnitude));
  Value *Signed = B.CreateSelect(B.CreateFCmpOGE(Full, A.number(0)), Angle,
                                 A.negate(Angle));
  const double Tiny = T->getScalarType()->isHalfTy() ? 0.039372533559799194
                                                     : 2.2737367544323206e-13;
  return B.CreateSelect(B.CreateFCmpOLE(Magnitude, A.number(Tiny)), X,
                        B.CreateFPTrunc(Signed, T));
}

static Value *lowerArcTangent(ExpandedCall &E) {
  IRBuilder<> &B = E.B;
  Value *X = E.arg(0);
  Arithmetic A(E, X->getType());
  Value *Magnitude = A.absolute(X), *One = A.number(1);
  Value *Z =
      B.CreateFMul(A.call(Intrinsic::kgpu_min, {One, Magnitude}),
                   A.call(Intrinsic::kgpu_rcp,
                          A.call(Intrinsic::kgpu_max, {One, Magnitude})));
  Value *Angle =
      B.CreateFMul(A.polynomial(B.CreateFMul(Z, Z),
                                {-0.013480469584465027, 0.05747731402516365,
                                 -0.121239073574543, 0.19563592970371246,
                                 -0.33299461007118225, 0.9999956488609314}),
                   Z);
  Angle = B.CreateSelect(B.CreateFCmpOGT(Magnitude, One),
                         B.CreateFSub(A.number(HalfPi), Angle), Angle);
  Angle =
      B.CreateSelect(B.CreateFCmpOLT(X, A.number(0)), A.negate(Angle), Angle);
  return B.CreateSelect(B.CreateFCmpUNO(X, X), X, Angle);
}

/// Tests the exponent. A multiplication by 1 would flush denormals, too, but is
/// folded.
static Value *lowerFlush(ExpandedCall &E) {
  IRBuilder<> &B = E.B;
  constexpr uint16_t Exponent = 0x7C00, Sign = 0x8000;
  Value *X = E.arg(0), *Bits = B.CreateBitCast(X, B.getInt16Ty());
  Value *IsDenormal = B.CreateIsNull(B.CreateAnd(Bits, Exponent));
  return B.CreateBitCast(
      B.CreateSelect(IsDenormal, B.CreateAnd(Bits, Sign), Bits), X->getType());
}

ArrayRef<LoweringRow> KGPU::getFloatFunctionLowerings() {
  static constexpr LoweringRow Rows[] = {
      {Intrinsic::kgpu_hsin, lowerHyperbolic<Intrinsic::kgpu_hsin>},
      {Intrinsic::kgpu_hcos, lowerHyperbolic<Intrinsic::kgpu_hcos>},
      {Intrinsic::kgpu_htan, lowerHyperbolic<Intrinsic::kgpu_htan>},
      {Intrinsic::kgpu_acos, lowerArcCosine},
      {Intrinsic::kgpu_asin, lowerArcSine},
      {Intrinsic::kgpu_atan, lowerArcTangent},
      {Intrinsic::kgpu_flush_denorm, lowerFlush},
  };
  return Rows;
}
