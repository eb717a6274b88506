//===- ResidentWaves.cpp - Compute how many waves run at once -------------===//

#include "ResidentWaves.h"
#include "Chip/Occupancy.h"
#include "Chip/TargetFeatures.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

ResidentWaves getResidentWaves(const _cl_compiler_program &Program,
                               uint32_t Kernel, unsigned GroupSize,
                               unsigned GroupBytes) {
  constexpr unsigned MaxGroupSize = 1024;
  initializeTargetFeaturesOnce(E_KGPU_ASICCHIPID(Program.target));
  const _cl_compiler_kernel_ddl &K = Program.ddl_data->kernels[Kernel];
  const unsigned LocalBytes = getTargetFeatureValue(KV_LOCAL_MEMORY_SIZE) -
                              getTargetFeatureValue(KV_LOCAL_MEMORY_BASE);
  ResidentWaves Waves;
  Waves.Size = KGPU::getNumFibersInWave(
      K.precision_hint == CL_COMPILER_PRECISION_HALF ? KGPU::Wavesize_Double
                                                     : KGPU::Wavesize_Single);
  Waves.Groups = std::max(LocalBytes / std::max(GroupBytes, 1u), 1u);
  const unsigned WavesOfGroup =
      divideCeil(GroupSize ? GroupSize : MaxGroupSize, Waves.Size);
  Waves.Count =
      std::min(K.max_concurrent_subgroups, Waves.Groups * WavesOfGroup);
  return Waves;
}
