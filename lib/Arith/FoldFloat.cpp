//===- FoldFloat.cpp - Constant-fold float intrinsics ---------------------===//

#include "Arith/FoldFamilies.h"
#include "Arith/PavixALU.h"
#include "Arith/TargetFloat.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KContext.h"
#include <cmath>

using namespace llvm;
using namespace llvm::KGPU;

Constant *KGPU::makeConstant(Type *Ty, float X) {
  return ConstantFP::get(Ty->getContext(), APFloat(X));
}

Constant *KGPU::makeConstant(Type *Ty, kfloat16 X) {
  return ConstantFP::get(Ty->getContext(),
                         APFloat(APFloat::IEEEhalf(), APInt(16, X.bits)));
}

namespace {

/// Unary instructions in single and half precision.
struct UnaryOperation {
  unsigned Id;
  float (*Single)(float);
  kfloat16 (*Half)(kfloat16);
  /// Denormals are returned unchanged, even if the request flushes them.
  bool PreservesDenormals = false;
};

template <float (*Operation)(float, bool)> float unsaturated(float X) {
  return Operation(X, false);
}
template <kfloat16 (*Operation)(kfloat16, bool)>
kfloat16 unsaturated(kfloat16 X) {
  return Operation(X, false);
}

kfloat16 absHalf(kfloat16 X) { return kfloat16::fromBits(X.bits & 0x7FFF); }
kfloat16 flushHalf(kfloat16 X) {
  return X.isDenormal() ? kfloat16::fromBits(X.bits & 0x8000) : X;
}

#define ALU(NAME)                                                              \
  unsaturated<PavixALU::NAME##_f32>, unsaturated<PavixALU::NAME##_f16>

const UnaryOperation UnaryOperations[] = {
    {Intrinsic::kgpu_rcp, ALU(rcp)},
    {Intrinsic::kgpu_rsq, ALU(rsq)},
    {Intrinsic::sin, ALU(ksin)},
    {Intrinsic::cos, ALU(kcos)},
    {Intrinsic::log2, ALU(klog2)},
    {Intrinsic::exp2, ALU(kexp2)},
    {Intrinsic::sqrt, ALU(ksqrt)},
    {Intrinsic::kgpu_fceil, ALU(ceil)},
    {Intrinsic::kgpu_floor, ALU(floor)},
    {Intrinsic::kgpu_trunc, ALU(trunc)},
    {Intrinsic::kgpu_roundne, ALU(rndne)},
    {Intrinsic::kgpu_roundaz, ALU(rndaz)},
    {Intrinsic::kgpu_sign, PavixALU::sign_f32, PavixALU::sign_f16},
    {Intrinsic::fabs, PavixALU::kfabs, absHalf, true},
    {Intrinsic::kgpu_clamp,
     [](float X) { return PavixALU::clamp_f32(X, true); },
     [](kfloat16 X) { return PavixALU::clamp_f16(X, true); }, true},
    {Intrinsic::kgpu_flush_denorm, nullptr, flushHalf},
};

Constant *foldUnary(const UnaryOperation &Op, const ScalarCall &Call) {
  const APFloat *X = Call.getFloat(0);
  if (!X)
    return nullptr;
  LLVMContext &Context = Call.Result->getContext();
  if (Call.IsExact && Call.Id == Intrinsic::kgpu_rcp)
    return ConstantFP::get(Context, apply(FloatOperation::Divide,
                                          APFloat(X->getSemantics(), 1), *X,
                                          KContext::of(Context)));
  if (Call.Result->isFloatTy() && Op.Single)
    return makeConstant(Call.Result, Op.Single(X->convertToFloat()));
  if (Call.Result->isHalfTy()) {
    const bool KeepDenormals =
        Op.PreservesDenormals ||
        KContext::of(Context).getCompileFlags().KeepHalfDenormals;
    return makeConstant(Call.Result, Op.Half(kfloat16().convFromFloat(
                                         convertToSingle(*X), KeepDenormals)));
  }
  if (Call.Result->isDoubleTy() && Op.Id == Intrinsic::kgpu_clamp) {
    const double D = X->convertToDouble();
    return ConstantFP::get(Call.Result, D > 0 ? std::min(D, 1.0) : 0.0);
  }
  return nullptr;
}

/// Returns one of the operands: the other one if one is a NaN, and the first if
/// they are equal. If the call is exact, adds -0.0 to a first operand that is
/// denormal and compares equal, which flushes it if the request does.
Constant *foldMinMax(const ScalarCall &Call) {
  const APFloat *A = Call.getFloat(0), *B = Call.getFloat(1);
  if (!A || !B)
    return nullptr;
  const KContext &Context = KContext::of(Call.Result->getContext());
  const auto Order = compare(*A, *B, Context);
  if (Call.IsExact && Order == APFloat::cmpEqual && A->isDenormal())
    return ConstantFP::get(Call.Result->getContext(),
                           apply(FloatOperation::Add, *A,
                                 APFloat::getZero(A->getSemantics(), true),
                                 Context));
  const auto Wins = Call.Id == Intrinsic::kgpu_max ? APFloat::cmpLessThan
                                                   : APFloat::cmpGreaterThan;
  const bool TakeSecond = A->isNaN() || (!B->isNaN() && Order == Wins);
  return Call.Operands[TakeSecond];
}

/// The instruction isn't fused: it rounds the product, too.
Constant *foldMultiplyAdd(const ScalarCall &Call) {
  const APFloat *A = Call.getFloat(0), *B = Call.getFloat(1);
  const APFloat *C = Call.getFloat(2);
  if (!A || !B || !C)
    return nullptr;
  const KContext &Context = KContext::of(Call.Result->getContext());
  return ConstantFP::get(Call.Result->getContext(),
                         apply(FloatOperation::Add,
                               apply(FloatOperation::Multiply, *A, *B, Context),
                               *C, Context));
}

Constant *foldAbsNeg(const ScalarCall &Call) {
  const APFloat *X = Call.getFloat(0);
  const APInt *Mode = Call.getInteger(1);
  if (!X || !Mode || Mode->ugt(2))
    return nullptr;
  APFloat Value = *X;
  if (*Mode != 1)
    Value.clearSign();
  if (*Mode != 0)
    Value.changeSign();
  return ConstantFP::get(Call.Result->getContext(), Value);
}

Constant *foldToHalf(const ScalarCall &Call) {
  const APFloat *X = Call.getFloat(0);
  const APInt *Rounding = Call.getInteger(1);
  if (!X || !Rounding)
    return nullptr;
  const kfloat16 Half = PavixALU::Mk3::f2hpd(
      convertToSingle(*X), uint8_t(Rounding->getLoBits(8).getZExtValue()));
  // Whether the GPU flushes a denormal depends on the user of the result.
  return Half.isDenormal() ? nullptr : makeConstant(Call.Result, Half);
}

const struct {
  unsigned Id;
  unsigned NumOperands;
  Constant *(*Fold)(const ScalarCall &);
} OtherOperations[] = {
    {Intrinsic::kgpu_max, 2, foldMinMax},
    {Intrinsic::kgpu_min, 2, foldMinMax},
    {Intrinsic::kgpu_mad, 3, foldMultiplyAdd},
    {Intrinsic::fmuladd, 3, foldMultiplyAdd},
    {Intrinsic::kgpu_absneg, 2, foldAbsNeg},
    {Intrinsic::kgpu_f2hpd, 2, foldToHalf},
};

} // namespace

bool KGPU::isFloatIntrinsic(unsigned Id) {
  const auto HasId = [Id](const auto &Op) { return Op.Id == Id; };
  return any_of(UnaryOperations, HasId) || any_of(OtherOperations, HasId);
}

Constant *KGPU::foldFloat(const ScalarCall &Call) {
  for (const UnaryOperation &Op : UnaryOperations)
    if (Op.Id == Call.Id)
      return Call.Operands.size() == 1 ? foldUnary(Op, Call) : nullptr;
  for (const auto &Op : OtherOperations)
    if (Op.Id == Call.Id && Op.NumOperands == Call.Operands.size())
      return Op.Fold(Call);
  return nullptr;
}
