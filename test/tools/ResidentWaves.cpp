//===- ResidentWaves.cpp - Compute how many waves run at once -------------===//

#include "ResidentWaves.h"
#include "Chip/Occupancy.h"
#include "Chip/TargetFeatures.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

unsigned getWaveSize(const _cl_compiler_kernel_ddl &K) {
  return KGPU::getNumFibersInWave(K.precision_hint == CL_COMPILER_PRECISION_HALF
                                      ? KGPU::Wavesize_Double
                                      : KGPU::Wavesize_Single);
}

unsigned getMaxGroupSize(const _cl_compiler_kernel_ddl &K) {
  const unsigned Max = getTargetFeatureValue(KV_MAX_WORK_GROUP_SIZE);
  return K.attributes & CL_COMPILER_KERNEL_HAS_BARRIER
             ? std::min(K.max_concurrent_subgroups * getWaveSize(K), Max)
             : Max;
}

ResidentWaves getResidentWaves(const _cl_compiler_program &Program,
                               uint32_t Kernel, unsigned GroupSize,
                               unsigned GroupBytes) {
  initializeTargetFeaturesOnce(E_KGPU_ASICCHIPID(Program.target));
  const _cl_compiler_kernel_ddl &K = Program.ddl_data->kernels[Kernel];
  const unsigned LocalBytes = getTargetFeatureValue(KV_LOCAL_MEMORY_SIZE) -
                              getTargetFeatureValue(KV_LOCAL_MEMORY_BASE);
  ResidentWaves Waves;
  Waves.Size = getWaveSize(K);
  Waves.Groups = std::max(LocalBytes / std::max(GroupBytes, 1u), 1u);
  const unsigned WavesOfGroup =
      divideCeil(GroupSize ? GroupSize : getMaxGroupSize(K), Waves.Size);
  Waves.Count =
      std::min(K.max_concurrent_subgroups, Waves.Groups * WavesOfGroup);
  return Waves;
}
