//===- GroupLimits.cpp - Registers that the largest work-group leaves -----===//

#include "CodeGen/State/GroupLimits.h"
#include "CodeGen/State/Occupancy.h"
#include "IR/KGPUIntrinsics.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

Optional<unsigned> KGPU::getRequiredGroupSize(const Function &Kernel) {
  for (const Instruction &I : instructions(Kernel)) {
    const auto *Call = dyn_cast<CallInst>(&I);
    if (!Call ||
        getIntrinsicID(*Call) != Intrinsic::opencl_reqd_work_group_size)
      continue;
    unsigned Size = 1;
    for (const Value *Extent : Call->args())
      if (const auto *C = dyn_cast<ConstantInt>(Extent))
        Size *= unsigned(C->getZExtValue());
      else
        return None;
    return Size;
  }
  return None;
}

static bool hasBarrier(const Module &M) {
  return any_of(M, [](const Function &F) {
    const unsigned Id = KGPU::getIntrinsicID(F);
    return (Id == Intrinsic::kstr_barrier ||
            Id == Intrinsic::kgpu_work_group_barrier) &&
           !F.use_empty();
  });
}

unsigned KGPU::getLeastRegisters(const Module &M, unsigned Budget) {
  unsigned Least = Budget ? std::min(Budget, MaxQuads) : MaxQuads;
  if (!hasBarrier(M))
    return Least;
  for (const Function &F : M)
    if (const Optional<unsigned> Size = getRequiredGroupSize(F))
      if (const unsigned Limit = getThreadGPRLimit(*Size, /*AllowReuse=*/false))
        Least = std::min(Least, Limit);
  return Least;
}
