//===- GroupSize.cpp - Work-group size of a kernel ------------------------===//

#include "IR/GroupSize.h"
#include "Chip/KernelLimits.h"
#include "Chip/TargetFeatures.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

Optional<std::array<unsigned, 3>>
KGPU::getRequiredGroupExtents(const Function &Kernel) {
  // The first such intrinsic in the body decides. If one of its extents isn't constant, there is
  // no result at all, not a partial one.
  for (const Instruction &I : instructions(Kernel)) {
    if (getIntrinsicID(I) != Intrinsic::opencl_reqd_work_group_size)
      continue;
    std::array<unsigned, 3> Extents;
    for (unsigned D = 0; D < Extents.size(); ++D)
      if (const auto *C = dyn_cast<ConstantInt>(I.getOperand(D)))
        Extents[D] = unsigned(C->getZExtValue());
      else
        return None;
    return Extents;
  }
  return None;
}

Optional<unsigned> KGPU::getRequiredGroupSize(const Function &Kernel) {
  if (const auto Extents = getRequiredGroupExtents(Kernel))
    return (*Extents)[0] * (*Extents)[1] * (*Extents)[2];
  return None;
}

unsigned KGPU::getMaxGroupSize(const Function &Kernel) {
  return getRequiredGroupSize(Kernel).getValueOr(
      getTargetFeatureValue(KV_MAX_WORK_GROUP_SIZE));
}

unsigned KGPU::getLocalBytesPerItem(const Function &Kernel) {
  constexpr unsigned MinResidentItems = 256;
  // Signed, as the base may exceed the size. The comparison below then sees a negative number
  // instead of a huge one.
  const int LocalMemory = getTargetFeatureValue(KV_LOCAL_MEMORY_SIZE) -
                          getTargetFeatureValue(KV_LOCAL_MEMORY_BASE);
  // The module may call the intrinsic in another kernel only, so this kernel's own size is still
  // checked afterwards.
  if (LocalMemory < int(GrantedLocalMemory) ||
      !isIntrinsicCalled(*Kernel.getParent(),
                         Intrinsic::opencl_reqd_work_group_size))
    return 0;
  const Optional<unsigned> GroupSize = getRequiredGroupSize(Kernel);
  // Small groups are counted as 256 items, because several of them share the memory. With 32768
  // bytes, a group of 64 gets 128 bytes per item, and one of 1024 gets 32. The minimum also rules
  // out a division by zero.
  return GroupSize ? LocalMemory / std::max(*GroupSize, MinResidentItems) : 0;
}
