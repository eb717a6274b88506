//===- GroupLimits.cpp - Registers that the largest work-group leaves -----===//

#include "CodeGen/State/GroupLimits.h"
#include "Chip/Occupancy.h"
#include "IR/GroupSize.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/Module.h"

using namespace llvm;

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
