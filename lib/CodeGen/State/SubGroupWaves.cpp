//===- SubGroupWaves.cpp - Waves that are a shader's sub-groups -----------===//

#include "CodeGen/State/SubGroupWaves.h"
#include "Chip/ModuleInfo.h"
#include "CodeGen/State/GroupLimits.h"
#include "IR/GroupSize.h"
#include "IR/Intrinsics/InstructionQueries.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

static unsigned getLargestRequiredGroup(const Module &M) {
  unsigned Largest = 0;
  for (const Function &F : M)
    Largest = std::max(Largest, getRequiredGroupSize(F).getValueOr(0));
  return Largest;
}

/// Those next to the size that a driver has recorded for \p M; unknown where it
/// hasn't, or the chip has only one size.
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
