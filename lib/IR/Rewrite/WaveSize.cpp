//===- WaveSize.cpp - Emit the number of lanes ----------------------------===//

#include "IR/Rewrite/WaveSize.h"
#include "Chip/ModuleInfo.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"

using namespace llvm;

static bool isInKernel(const IRBuilderBase &B) {
  return KGPUModuleInfo::isModuleCLKernel(*B.GetInsertBlock()->getModule());
}

static Value *createQuery(IRBuilderBase &B, unsigned Query,
                          ArrayRef<Type *> Types = None) {
  return B.CreateCall(
      KGPU::getDeclaration(B.GetInsertBlock()->getModule(), Query, Types));
}

Value *KGPU::createWaveSize(IRBuilderBase &B) {
  if (isInKernel(B))
    return B.CreateAdd(createLastLane(B), B.getInt32(1));
  unsigned Size;
  if (KGPUModuleInfo::getSubgroupSize(*B.GetInsertBlock()->getModule(), Size))
    return B.getInt32(Size);
  return createQuery(B, Intrinsic::kgpu_get_subgroup_size, B.getInt32Ty());
}

Value *KGPU::createLog2WaveSize(IRBuilderBase &B) {
  if (isInKernel(B))
    return createQuery(B, Intrinsic::kgpu_globalatomic_opt_log2OfWaveSize);
  return B.CreateBinaryIntrinsic(Intrinsic::cttz, createWaveSize(B),
                                 B.getTrue());
}

Value *KGPU::createLastLane(IRBuilderBase &B) {
  if (isInKernel(B))
    return createQuery(B, Intrinsic::kgpu_globalatomic_opt_WaveSizeMinusOne);
  return B.CreateSub(createWaveSize(B), B.getInt32(1));
}
