//===- FusedOperations.cpp - Fuse integer operations ----------------------===//
//
// Replaces several 16-bit or 32-bit operations with one instruction of the GPU,
// for example:
//
//   r + (p + q), r + (p - q)            llvm.kgpu.sad
//   r + |p +- q|, r - |p +- q|          llvm.kgpu.sad
//   r + (p << 1), of 32 bits            llvm.kgpu.sad
//   r - (p << 1)                        llvm.kgpu.sad
//   r + p * q, of 16 bits               llvm.kgpu.imad
//   (x << n) & mask, (x >> n) & mask    llvm.kgpu.shlm, llvm.kgpu.shrm
//   (x << n) | y, (x >> n) | y          llvm.kgpu.shlg, llvm.kgpu.shrg
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Prepare/Selection/DisjointBits.h"
#include "CodeGen/Prepare/Selection/SelectionRewrites.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::PatternMatch;

static cl::opt<bool> EnableSad("sad", cl::Hidden, cl::init(true),
                               cl::desc("enable folding sad"));

namespace {
class Fuser {
public:
  Fuser(Instruction &I, IRBuilderBase &B) : I(I), B(B) {}
  Value *fuseAdd(Value *X, Value *Y);
  Value *fuseSub(Value *X, Value *Y);
  /// Tries both operands as the shift.
  Value *fuseShifts(Value *X, Value *Y) {
    Value *Fused = fuseShift(X, Y);
    return Fused ? Fused : fuseShift(Y, X);
  }

private:
  /// The mode of llvm.kgpu.sad(p, q, r), which is p + q + r by default.
  /// Absolute takes |p + q|, NegateQ replaces q with -q, and Negate subtracts
  /// the result from r.
  enum : unsigned { Absolute = 1, NegateQ = 2, Negate = 4 };
  Value *fuseShift(Value *Shift, Value *Other);
  Value *createMultiplyAdd(Value *X, Value *Y);
  Value *createSad(Value *P, Value *Q, Value *R, unsigned Mode) {
    return B.CreateCall(
        KGPU::getDeclaration(I.getModule(), Intrinsic::kgpu_sad, I.getType()),
        {P, Q, R, B.getInt32(Mode)});
  }

  Instruction &I;
  IRBuilderBase &B;
};
} // namespace

static bool matchAbs(Value *V, Value *&X) {
  auto *Call = dyn_cast<CallInst>(V);
  if (!Call || !Call->hasOneUse() ||
      KGPU::getIntrinsicID(*Call) != Intrinsic::iabs)
    return false;
  X = Call->getArgOperand(0);
  return X->hasOneUse();
}

/// Matches P + Q or P - Q. Operations with constants have other instructions.
static bool matchAddOrSub(Value *V, Value *&P, Value *&Q, bool &IsSub) {
  IsSub = match(V, m_Sub(m_Value(P), m_Value(Q)));
  return (IsSub || match(V, m_Add(m_Value(P), m_Value(Q)))) &&
         !isa<Constant>(P) && !isa<Constant>(Q);
}

static bool matchDouble(Value *V, Value *&X) {
  return match(V, m_OneUse(m_Shl(m_Value(X), m_One()))) && !isa<Constant>(X);
}

/// Folds \p X + \p Y into a multiply-add if \p X is a product. Only for 16
/// bits: a 32-bit multiplication needs several instructions.
Value *Fuser::createMultiplyAdd(Value *X, Value *Y) {
  Value *P, *Q;
  const APInt *Amount;
  const auto MultiplyAdd = [this](Value *P, Value *Q, Value *R) {
    return B.CreateCall(
        KGPU::getDeclaration(I.getModule(), Intrinsic::kgpu_imad, I.getType()),
        {P, Q, R});
  };
  if (match(X, m_OneUse(m_Mul(m_Value(P), m_Value(Q)))))
    return MultiplyAdd(P, Q, Y);
  if (match(X, m_OneUse(m_Shl(m_Value(P), m_APInt(Amount)))) && Amount->ult(16))
    return MultiplyAdd(P, B.getInt16(1 << Amount->getZExtValue()), Y);
  // If X is a multiply-add of another product, that can add Y, too.
  auto *Outer = dyn_cast<CallInst>(X);
  if (Outer && Outer->hasOneUse() &&
      KGPU::getIntrinsicID(*Outer) == Intrinsic::kgpu_imad &&
      match(Outer->getArgOperand(2), m_OneUse(m_Mul(m_Value(P), m_Value(Q)))))
    return MultiplyAdd(Outer->getArgOperand(0), Outer->getArgOperand(1),
                       MultiplyAdd(P, Q, Y));
  return nullptr;
}

Value *Fuser::fuseAdd(Value *X, Value *Y) {
  Value *Inner, *P, *Q;
  bool IsSub;
  if (isa<Constant>(Y))
    return nullptr;
  if (match(X, m_OneUse(m_Neg(m_Value(P))))) {
    Value *Fused = fuseSub(Y, P);
    return Fused ? Fused : B.CreateSub(Y, P);
  }
  if (I.getType()->isIntegerTy(16))
    if (Value *Sum = createMultiplyAdd(X, Y))
      return Sum;
  if (EnableSad && X->hasOneUse() && matchAddOrSub(X, P, Q, IsSub))
    return createSad(P, Q, Y, IsSub ? NegateQ : 0);
  if (matchAbs(X, Inner) && matchAddOrSub(Inner, P, Q, IsSub) &&
      (EnableSad || IsSub))
    return createSad(P, Q, Y, Absolute | (IsSub ? NegateQ : 0));
  if (matchDouble(X, P))
    return createSad(P, P, Y, 0);
  return nullptr;
}

Value *Fuser::fuseSub(Value *X, Value *Y) {
  Value *Inner, *P, *Q;
  bool IsSub;
  if (isa<Constant>(X) || isa<Constant>(Y))
    return nullptr;
  if (matchAbs(Y, Inner) && matchAddOrSub(Inner, P, Q, IsSub))
    return createSad(P, Q, X, Negate | Absolute | (IsSub ? NegateQ : 0));
  if (matchDouble(X, P))
    return createSad(P, Y, P, NegateQ);
  if (matchDouble(Y, P))
    return createSad(P, P, X, Negate);
  return nullptr;
}

/// Fuses \p Shift with an `and` or `or` of \p Other, or with an addition if
/// there are no common bits.
Value *Fuser::fuseShift(Value *Shift, Value *Other) {
  Value *X, *Amount;
  const bool Left = match(Shift, m_OneUse(m_Shl(m_Value(X), m_Value(Amount))));
  if (!Left && !match(Shift, m_OneUse(m_LShr(m_Value(X), m_Value(Amount)))))
    return nullptr;
  const APInt *C;
  if (isa<Constant>(X) ||
      (match(Other, m_APInt(C)) && !C->isIntN(KGPU::ShiftImmBits)))
    return nullptr;
  const bool IsMask = I.getOpcode() == Instruction::And;
  const unsigned Id = Left
                          ? IsMask ? Intrinsic::kgpu_shlm : Intrinsic::kgpu_shlg
                      : IsMask ? Intrinsic::kgpu_shrm
                               : Intrinsic::kgpu_shrg;
  return B.CreateCall(
      KGPU::getDeclaration(I.getModule(), Id, {I.getType(), I.getType()}),
      {Amount, X, Other});
}

Value *KGPU::fuseOperations(Instruction &I, IRBuilderBase &B) {
  if (!I.getType()->isIntegerTy(32) && !I.getType()->isIntegerTy(16))
    return nullptr;
  Fuser Fuse(I, B);
  Value *X = I.getNumOperands() == 2 ? I.getOperand(0) : nullptr,
        *Y = X ? I.getOperand(1) : nullptr;
  switch (I.getOpcode()) {
  case Instruction::Add: {
    // Matches the shift first, since known bits are expensive to compute.
    const auto Shift = m_OneUse(m_LogicalShift(m_Value(), m_Value()));
    Value *Fused =
        (match(X, Shift) || match(Y, Shift)) &&
                KGPU::haveDisjointBits(X, Y, I.getModule()->getDataLayout())
            ? Fuse.fuseShifts(X, Y)
            : nullptr;
    if (!Fused)
      Fused = Fuse.fuseAdd(X, Y);
    return Fused ? Fused : Fuse.fuseAdd(Y, X);
  }
  case Instruction::Sub:
    return Fuse.fuseSub(X, Y);
  case Instruction::And:
  case Instruction::Or:
    return Fuse.fuseShifts(X, Y);
  default:
    return nullptr;
  }
}
