//===- DivisionByConstant.cpp - Multiplications instead -------------------===//

#include "Transforms/Prepare/DivisionByConstant.h"
#include "IR/KGPUIntrinsics.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/DivisionByConstantInfo.h"

using namespace llvm;

namespace {
class Divider {
public:
  Divider(IRBuilderBase &B, Value *X, const APInt &D)
      : B(B), X(X), D(D), Ty(X->getType()) {}
  Value *getUnsignedQuotient();
  Value *getSignedQuotient();

private:
  Value *number(const APInt &Value) { return ConstantInt::get(Ty, Value); }
  Value *call(unsigned Id, ArrayRef<Type *> Types, ArrayRef<Value *> Args) {
    Module *M = B.GetInsertBlock()->getModule();
    return B.CreateCall(KGPU::getDeclaration(M, Id, Types), Args);
  }
  Value *multiplyHigh(const APInt &Magic, bool IsSigned, unsigned &Shift,
                      bool NeedsSum);
  Value *average(Value *Q);

  IRBuilderBase &B;
  Value *X;
  const APInt &D;
  Type *Ty;
};
} // namespace

/// The high half of x times \p Magic. A product of 16 bits comes whole, so it
/// can be shifted by \p Shift at once, unless there is a sum to form first.
Value *Divider::multiplyHigh(const APInt &Magic, bool IsSigned, unsigned &Shift,
                             bool NeedsSum) {
  if (Magic.getBitWidth() == 64)
    return call(IsSigned ? Intrinsic::kgpu_mulshi64 : Intrinsic::kgpu_mulhi64,
                {}, {X, number(Magic)});
  if (Magic.getBitWidth() == 32)
    return call(IsSigned ? Intrinsic::kgpu_mulshi : Intrinsic::kgpu_mulhi, {},
                {X, number(Magic)});
  Value *Product =
      call(IsSigned ? Intrinsic::kgpu_mul16 : Intrinsic::kgpu_umul16, {},
           {X, number(Magic)});
  const unsigned Amount = 16 + (NeedsSum ? 0 : std::exchange(Shift, 0));
  return B.CreateTrunc(IsSigned ? B.CreateAShr(Product, Amount)
                                : B.CreateLShr(Product, Amount),
                       Ty);
}

/// Half the sum of x and the smaller \p Q, which may not fit.
Value *Divider::average(Value *Q) {
  if (Ty->isIntegerTy(64))
    return B.CreateAdd(B.CreateLShr(B.CreateSub(X, Q), 1), Q);
  return call(Intrinsic::kgpu_uadd_shr, Ty, {Q, X});
}

Value *Divider::getUnsignedQuotient() {
  if (D.isZero())
    return Constant::getAllOnesValue(Ty);
  if (D.isPowerOf2())
    return B.CreateLShr(X, D.logBase2());
  const auto Magic = UnsignedDivisonByConstantInfo::get(D);
  unsigned Shift = Magic.ShiftAmount;
  Value *Q = multiplyHigh(Magic.Magic, /*IsSigned=*/false, Shift, Magic.IsAdd);
  if (!Magic.IsAdd)
    return B.CreateLShr(Q, Shift);
  return Shift ? B.CreateLShr(average(Q), Shift - 1) : B.CreateAdd(Q, X);
}

Value *Divider::getSignedQuotient() {
  if (D.isZero())
    return Constant::getAllOnesValue(Ty);
  if (D.isOne())
    return X;
  Value *Zero = Constant::getNullValue(Ty);
  if (const APInt Size = D.abs(); Size.isPowerOf2()) {
    Value *Bias =
        B.CreateSelect(B.CreateICmpSLT(X, Zero), number(Size - 1), Zero);
    Value *Q = B.CreateAShr(B.CreateAdd(X, Bias), Size.logBase2());
    return D.isNegative() ? B.CreateNeg(Q) : Q;
  }
  const auto Magic = SignedDivisionByConstantInfo::get(D);
  const bool Adds = D.isStrictlyPositive() && Magic.Magic.isNegative();
  const bool Subtracts = D.isNegative() && Magic.Magic.isStrictlyPositive();
  unsigned Shift = Magic.ShiftAmount;
  Value *Q =
      multiplyHigh(Magic.Magic, /*IsSigned=*/true, Shift, Adds || Subtracts);
  if (Adds)
    Q = B.CreateAdd(Q, X);
  else if (Subtracts)
    Q = B.CreateSub(Q, X);
  Q = B.CreateAShr(Q, Shift);
  // Round towards zero.
  return B.CreateAdd(Q, B.CreateZExt(B.CreateICmpSLT(Q, Zero), Ty));
}

Value *KGPU::divideByConstant(IRBuilderBase &B, BinaryOperator &Division) {
  const auto *Divisor = dyn_cast<ConstantInt>(Division.getOperand(1));
  if (!Divisor)
    return nullptr;
  Value *X = Division.getOperand(0);
  const APInt &D = Divisor->getValue();
  const unsigned Opcode = Division.getOpcode(), Width = D.getBitWidth();
  const bool IsSigned =
      Opcode == Instruction::SDiv || Opcode == Instruction::SRem;
  const bool IsRemainder =
      Opcode == Instruction::URem || Opcode == Instruction::SRem;
  if (Width != 16 && Width != 32 && Width != 64)
    return nullptr;
  if (IsRemainder && D.isZero())
    return Constant::getAllOnesValue(X->getType());
  if (Opcode == Instruction::URem && D.isPowerOf2())
    return B.CreateAnd(X, ConstantInt::get(X->getType(), D - 1));
  Divider Rule(B, X, D);
  Value *Q = IsSigned ? Rule.getSignedQuotient() : Rule.getUnsignedQuotient();
  return IsRemainder ? B.CreateSub(X, B.CreateMul(Q, Division.getOperand(1)))
                     : Q;
}
