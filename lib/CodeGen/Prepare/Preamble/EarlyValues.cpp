//===- EarlyValues.cpp - What preambles can compute -----------------------===//

#include "CodeGen/Prepare/Preamble/EarlyValues.h"
#include "CodeGen/Prepare/Preamble/BoundResources.h"
#include "CodeGen/Prepare/Preamble/PreambleCosts.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/SymbolAllocInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

bool KGPU::isKnownEarly(const Value &V, const BoundResources &Resources) {
  const auto *I = dyn_cast<Instruction>(&V);
  if (!I)
    return isa<Constant>(V);
  const unsigned Id = getIntrinsicID(*I);
  if (Id == Intrinsic::kgpu_global_iget_reg)
    return isConstantSymbol(*I->getOperand(global_iget_reg::Symbol)) &&
           isa<ConstantInt>(I->getOperand(global_iget_reg::Index));
  if (Id == Intrinsic::kgpu_ldc
          ? Resources.mayBeUnbound(*I)
          : !I->isCast() && !I->isBinaryOp() &&
                !isa<ExtractElementInst, InsertElementInst>(I))
    return false;
  if (failsInPreamble(*I))
    return false;
  return all_of(I->operands(), [&](const Use &U) {
    return isa<Function>(U) || isKnownEarly(*U, Resources);
  });
}

Value *KGPU::computeEarly(Value &V, IRBuilder<> &B) {
  auto *I = dyn_cast<Instruction>(&V);
  if (!I)
    return &V;
  Instruction *Copy = I->clone();
  for (Use &Operand : Copy->operands())
    Operand.set(computeEarly(*Operand, B));
  return B.Insert(Copy, I->getName());
}
