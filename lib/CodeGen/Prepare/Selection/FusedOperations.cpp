//===- FusedOperations.cpp - Two integer operations in one ----------------===//
//
// The GPU adds three numbers at once, may take the size of the first sum, adds
// to a product, and joins a shift with a mask or with other bits.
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

static cl::opt<bool> FoldSums("sad", cl::Hidden, cl::init(true),
                              cl::desc("enable folding sad"));

namespace {
class Fuser {
public:
  Fuser(Instruction &I, IRBuilderBase &B) : I(I), B(B) {}
  Value *fuseAdd(Value *X, Value *Y);
  Value *fuseSub(Value *X, Value *Y);
  /// With either operand as the shift.
  Value *fuseShifts(Value *X, Value *Y) {
    Value *Fused = fuseShift(X, Y);
    return Fused ? Fused : fuseShift(Y, X);
  }

private:
  /// What llvm.kgpu.sad computes of p, q and r, bit by bit: the size of the
  /// first sum, the other sign for q, and for both.
  enum : unsigned { Size = 1, MinusQ = 2, Minus = 4 };
  Value *fuseShift(Value *Shift, Value *Other);
  Value *addToProduct(Value *X, Value *Y);
  Value *sum(Value *P, Value *Q, Value *R, unsigned Mode) {
    return B.CreateCall(
        KGPU::getDeclaration(I.getModule(), Intrinsic::kgpu_sad, I.getType()),
        {P, Q, R, B.getInt32(Mode)});
  }

  Instruction &I;
  IRBuilderBase &B;
};
} // namespace

static bool matchSize(Value *V, Value *&X) {
  auto *Call = dyn_cast<CallInst>(V);
  if (!Call || !Call->hasOneUse() ||
      KGPU::getIntrinsicID(*Call) != Intrinsic::iabs)
    return false;
  X = Call->getArgOperand(0);
  return X->hasOneUse();
}

/// Two numbers that are computed; constants have instructions of their own.
static bool matchSum(Value *V, Value *&P, Value *&Q, bool &IsDifference) {
  IsDifference = match(V, m_Sub(m_Value(P), m_Value(Q)));
  return (IsDifference || match(V, m_Add(m_Value(P), m_Value(Q)))) &&
         !isa<Constant>(P) && !isa<Constant>(Q);
}

static bool matchDouble(Value *V, Value *&X) {
  return match(V, m_OneUse(m_Shl(m_Value(X), m_One()))) && !isa<Constant>(X);
}

/// Of 16 bits: a product of 32 takes more than one operation.
Value *Fuser::addToProduct(Value *X, Value *Y) {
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
  // The inner product can take the number in, too.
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
  bool IsDifference;
  if (isa<Constant>(Y))
    return nullptr;
  if (match(X, m_OneUse(m_Neg(m_Value(P))))) {
    Value *Fused = fuseSub(Y, P);
    return Fused ? Fused : B.CreateSub(Y, P);
  }
  if (I.getType()->isIntegerTy(16))
    if (Value *Sum = addToProduct(X, Y))
      return Sum;
  if (FoldSums && X->hasOneUse() && matchSum(X, P, Q, IsDifference))
    return sum(P, Q, Y, IsDifference ? MinusQ : 0);
  if (matchSize(X, Inner) && matchSum(Inner, P, Q, IsDifference) &&
      (FoldSums || IsDifference))
    return sum(P, Q, Y, Size | (IsDifference ? MinusQ : 0));
  if (matchDouble(X, P))
    return sum(P, P, Y, 0);
  return nullptr;
}

Value *Fuser::fuseSub(Value *X, Value *Y) {
  Value *Inner, *P, *Q;
  bool IsDifference;
  if (isa<Constant>(X) || isa<Constant>(Y))
    return nullptr;
  if (matchSize(Y, Inner) && matchSum(Inner, P, Q, IsDifference))
    return sum(P, Q, X, Minus | Size | (IsDifference ? MinusQ : 0));
  if (matchDouble(X, P))
    return sum(P, Y, P, MinusQ);
  if (matchDouble(Y, P))
    return sum(P, P, X, Minus);
  return nullptr;
}

/// A shift whose result loses bits to a mask, or gets others.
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
    // Whether bits are known takes long to find out.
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
