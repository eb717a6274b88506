//===- UniformDivisions.cpp - Divisions by numbers of a dispatch ----------===//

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

bool UniformDivisions::isKnown(const Instruction &I) {
  return I.isIntDivRem() && I.getType()->isIntegerTy(32) &&
         !isa<Constant>(I.getOperand(1));
}

/// What llvm.kgpu.iabsneg does.
enum SignChange : unsigned { Drop, Negate };

static Value *changeSign(IRBuilder<> &B, Value *X, SignChange Change) {
  return B.CreateCall(KGPU::getDeclaration(B.GetInsertBlock()->getModule(),
                                           Intrinsic::kgpu_iabsneg,
                                           X->getType()),
                      {X, B.getInt32(Change)});
}

/// The reciprocal is the largest number whose product with the divisor fits in
/// 32 bits.
const UniformDivisions::Divisor &
UniformDivisions::getDivisor(BinaryOperator &Division) {
  Value *Number = Division.getOperand(1);
  Divisor &D = Divisors[{Number, isSigned(Division)}];
  if (D.Size)
    return D;
  auto *I = dyn_cast<Instruction>(Number);
  IRBuilder<> B(
      I ? I->getNextNode()
        : &*Division.getFunction()->getEntryBlock().getFirstInsertionPt());
  D.Size = Number;
  if (isSigned(Division)) {
    D.Size = changeSign(B, Number, Drop);
    SharedWork.push_back(cast<Instruction>(D.Size));
  }
  D.Reciprocal = B.CreateUDiv(B.getInt32(~0u), D.Size);
  SharedWork.push_back(cast<Instruction>(D.Reciprocal));
  return D;
}

void UniformDivisions::replace(BinaryOperator &Division) {
  const Divisor D = getDivisor(Division);
  Value *X = Division.getOperand(0);
  const bool IsSigned = isSigned(Division);
  const bool IsQuotient = Division.getOpcode() == Instruction::UDiv ||
                          Division.getOpcode() == Instruction::SDiv;
  IRBuilder<> B(&Division);
  Value *Size = IsSigned ? changeSign(B, X, Drop) : X;
  // The true one, or one below it.
  Value *Quotient = B.CreateCall(
      KGPU::getDeclaration(Division.getModule(), Intrinsic::kgpu_mulhi),
      {Size, D.Reciprocal});
  Value *Rest = B.CreateSub(Size, B.CreateMul(Quotient, D.Size));
  Value *IsBelow = B.CreateICmpUGE(Rest, D.Size);
  // The number 0 or 1, which is there anyway.
  Value *Missing = B.CreateZExt(IsBelow, B.getInt32Ty());
  Value *Result =
      IsQuotient ? B.CreateAdd(Quotient, Missing)
                 : B.CreateSub(Rest, B.CreateSelect(IsBelow, D.Size, Missing));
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
  // The dividend of one may be the quotient of another: from the last on.
  for (const Replacement &R : reverse(Replacements)) {
    Instruction *Division = BinaryOperator::Create(R.Operation, R.Dividend,
                                                   R.Divisor, "", R.Result);
    Division->takeName(R.Result);
    R.Result->replaceAllUsesWith(Division);
    RecursivelyDeleteTriviallyDeadInstructions(R.Result);
  }
}
