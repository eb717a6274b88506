//===- SubGroupWaves.cpp - Wave size for a required sub-group size --------===//

#include "CodeGen/State/SubGroupWaves.h"
#include "Chip/ModuleInfo.h"
#include "CodeGen/State/GroupLimits.h"
#include "IR/GroupSize.h"
#include "IR/Intrinsics/InstructionQueries.h"
#include "IR/KernelQueries.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

static unsigned getLargestRequiredGroup(const Module &M) {
  unsigned Largest = 0;
  for (const Function &F : M)
    Largest = std::max(Largest, getRequiredGroupSize(F).getValueOr(0));
  return Largest;
}

/// The wave size that is nearest to the sub-group size which the driver has
/// recorded for \p M, among those that the hardware allows. Unknown if it has
/// recorded none, if \p M is a kernel, or if the sub-group size is fixed.
static WaveSizeMode getRecordedWaves(const Module &M) {
  unsigned Size;
  const ProgramKind Program(M);
  if (Program.isKernel() || KGPUModuleInfo::hasFixedSubgroupSize(M) ||
      !KGPUModuleInfo::getSubgroupSize(M, Size))
    return Wavesize_Unknown;
  if (const WaveSizeMode Only = getWaveSizeFromHWRules(
          Program.Shader, /*Footprint=*/0, getLargestRequiredGroup(M),
          hasBarrier(M), /*ReusesGPRs=*/false))
    return Only;
  return Size > getNumFibersInWave(Wavesize_Single) ? Wavesize_Double
                                                    : Wavesize_Single;
}

void KGPU::correctSubgroupSize(Module &M) {
  if (const WaveSizeMode Waves = getRecordedWaves(M))
    KGPUModuleInfo::setSubgroupSize(M, getNumFibersInWave(Waves));
}

WaveSizeMode KGPU::getSubGroupWaves(const Module &M) {
  return dependsOnWaveSize(M) ? getRecordedWaves(M) : Wavesize_Unknown;
}
