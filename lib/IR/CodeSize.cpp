//===- CodeSize.cpp - Estimate code size from IR --------------------------===//

#include "IR/CodeSize.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

static unsigned estimateDivision(const BinaryOperator &Division) {
  // Rough costs. The one for constant divisors applies whatever the width or number of elements.
  constexpr unsigned ByConstant = 5, Narrow = 20, Wide = 150;
  if (isa<Constant>(Division.getOperand(1)))
    return ByConstant;
  const Type *T = Division.getType();
  const auto *Vector = dyn_cast<FixedVectorType>(T);
  // Vectors are counted per element: dividing <4 x i64> by a variable costs 4 * 150 = 600. Exactly
  // 32 bits still count as narrow.
  return (T->getScalarSizeInBits() > 32 ? Wide : Narrow) *
         (Vector ? Vector->getNumElements() : 1);
}

static unsigned estimate(const Instruction &I) {
  constexpr unsigned CrossLane = 50;
  // Convergent intrinsics get the high cost. The null check covers indirect calls, and the body of
  // a callee isn't included.
  if (const auto *Call = dyn_cast<CallInst>(&I))
    return Call->isConvergent() && Call->getCalledFunction() &&
                   Call->getCalledFunction()->isIntrinsic()
               ? CrossLane
               : 1;
  return I.isIntDivRem() ? estimateDivision(cast<BinaryOperator>(I)) : 1;
}

unsigned KGPU::estimateCodeSize(const Function &F) {
  unsigned Size = 0;
  for (const Instruction &I : instructions(F))
    Size += estimate(I);
  return Size;
}
