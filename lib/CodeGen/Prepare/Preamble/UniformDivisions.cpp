//===- UniformDivisions.cpp - Hoist reciprocals of uniform divisors -------===//

#include "CodeGen/Prepare/Preamble/UniformDivisions.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstrTypes.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::KGPU;

static bool isSigned(const Instruction &Division) {
  return Division.getOpcode() == Instruction::SDiv ||
         Division.getOpcode() == Instruction::SRem;
}

bool UniformDivisions::isSupported(const Instruction &I) {
  return I.isIntDivRem() && I.getType()->isIntegerTy(32) &&
         !isa<Constant>(I.getOperand(1));
}

/// The modes of llvm.kgpu.iabsneg.
enum SignChange : unsigned { Absolute, Negate };

static Value *changeSign(IRBuilder<> &B, Value *X, SignChange Change) {
  return B.CreateCall(KGPU::getDeclaration(B.GetInsertBlock()->getModule(),
                                           Intrinsic::kgpu_iabsneg,
                                           X->getType()),
                      {X, B.getInt32(Change)});
}

/// The reciprocal is (2^32 - 1) / divisor, rounded down.
const UniformDivisions::Divisor &
UniformDivisions::getDivisor(BinaryOperator &Division) {
  Value *V = Division.getOperand(1);
  Divisor &D = Divisors[{V, isSigned(Division)}];
  if (D.Magnitude)
    return D;
  auto *I = dyn_cast<Instruction>(V);
  IRBuilder<> B(
      I ? I->getNextNode()
        : &*Division.getFunction()->getEntryBlock().getFirstInsertionPt());
  D.Magnitude = V;
  if (isSigned(Division)) {
    D.Magnitude = changeSign(B, V, Absolute);
    DivisorCode.push_back(cast<Instruction>(D.Magnitude));
  }
  D.Reciprocal = B.CreateUDiv(B.getInt32(~0u), D.Magnitude);
  DivisorCode.push_back(cast<Instruction>(D.Reciprocal));
  return D;
}

void UniformDivisions::replace(BinaryOperator &Division) {
  const Divisor D = getDivisor(Division);
  Value *X = Division.getOperand(0);
  const bool IsSigned = isSigned(Division);
  const bool IsQuotient = Division.getOpcode() == Instruction::UDiv ||
                          Division.getOpcode() == Instruction::SDiv;
  IRBuilder<> B(&Division);
  Value *Magnitude = IsSigned ? changeSign(B, X, Absolute) : X;
  // The exact quotient, or 1 less.
  Value *Quotient = B.CreateCall(
      KGPU::getDeclaration(Division.getModule(), Intrinsic::kgpu_mulhi),
      {Magnitude, D.Reciprocal});
  Value *Remainder = B.CreateSub(Magnitude, B.CreateMul(Quotient, D.Magnitude));
  Value *IsTooSmall = B.CreateICmpUGE(Remainder, D.Magnitude);
  // Costs nothing: the result of the comparison is 0 or 1 in a register.
  Value *Correction = B.CreateZExt(IsTooSmall, B.getInt32Ty());
  Value *Result =
      IsQuotient
          ? B.CreateAdd(Quotient, Correction)
          : B.CreateSub(Remainder,
                        B.CreateSelect(IsTooSmall, D.Magnitude, Correction));
  if (IsSigned) {
    // A remainder has the sign of the dividend.
    Value *Sign = IsQuotient ? B.CreateXor(X, Division.getOperand(1)) : X;
    Result = B.CreateSelect(B.CreateICmpSLT(Sign, B.getInt32(0)),
                            changeSign(B, Result, Negate), Result);
  }
  Replacements.push_back({Division.getOpcode(), X, Division.getOperand(1),
                          cast<Instruction>(Result)});
  Result->takeName(&Division);
  Division.replaceAllUsesWith(Result);
  Division.eraseFromParent();
}

void UniformDivisions::undo() {
  // In reverse, since a dividend may be the result of an earlier replacement.
  for (const Replacement &R : reverse(Replacements)) {
    Instruction *Division = BinaryOperator::Create(R.Operation, R.Dividend,
                                                   R.Divisor, "", R.Result);
    Division->takeName(R.Result);
    R.Result->replaceAllUsesWith(Division);
    RecursivelyDeleteTriviallyDeadInstructions(R.Result);
  }
}
