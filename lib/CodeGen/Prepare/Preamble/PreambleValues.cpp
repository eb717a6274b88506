//===- PreambleValues.cpp - Clone address computations to the preamble ----===//

#include "CodeGen/Prepare/Preamble/PreambleValues.h"
#include "CodeGen/Prepare/Preamble/BoundResources.h"
#include "CodeGen/Prepare/Preamble/PreambleCosts.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "IR/Metadata/SymbolAllocInfo.h"
#include "IR/ValueSearch.h"
#include "llvm/ADT/DenseMap.h"

using namespace llvm;
using namespace llvm::KGPU;

bool KGPU::isAvailableInPreamble(const Value &V,
                                 const BoundResources &Resources) {
  return acceptsSources(V, [&Resources](const Value &Source) {
    const auto *I = dyn_cast<Instruction>(&Source);
    if (!I)
      return isa<Constant>(Source) ? Verdict::Accepted : Verdict::Refused;
    const unsigned Id = getIntrinsicID(*I);
    if (Id == Intrinsic::kgpu_global_iget_reg)
      return isConstantSymbol(*I->getOperand(global_iget_reg::Symbol)) &&
                     isa<ConstantInt>(I->getOperand(global_iget_reg::Index))
                 ? Verdict::Accepted
                 : Verdict::Refused;
    const bool CanHoist =
        Id == Intrinsic::kgpu_ldc
            ? !Resources.mayBeUnbound(*I)
            : I->isCast() || I->isBinaryOp() ||
                  isa<ExtractElementInst, InsertElementInst>(I);
    return CanHoist && !failsInPreamble(*I) ? Verdict::Open : Verdict::Refused;
  });
}

/// \p Copies maps the instructions that are cloned already to their clones.
static Value *cloneComputation(Value &V, IRBuilder<> &B,
                               SmallDenseMap<const Value *, Value *> &Copies) {
  auto *I = dyn_cast<Instruction>(&V);
  if (!I)
    return &V;
  if (Value *Known = Copies.lookup(I))
    return Known;
  Instruction *Copy = I->clone();
  for (Use &Operand : Copy->operands())
    Operand.set(::cloneComputation(*Operand, B, Copies));
  return Copies[I] = B.Insert(Copy, I->getName());
}

Value *KGPU::cloneComputation(Value &V, IRBuilder<> &B) {
  SmallDenseMap<const Value *, Value *> Copies;
  return ::cloneComputation(V, B, Copies);
}

void KGPU::copySharedConstants(Module &M, GlobalVariable &Data, unsigned First,
                               unsigned Count) {
  Function *Copy =
      KGPU::getDeclaration(&M, Intrinsic::kgpu_stsc, Data.getType());
  for (Function &F : M) {
    if (F.isDeclaration() || !isEntryFunction(F))
      continue;
    IRBuilder<> B(&*F.getEntryBlock().getFirstInsertionPt());
    B.CreateCall(Copy, {&Data, B.getInt32(First), B.getInt32(Count)});
  }
}
