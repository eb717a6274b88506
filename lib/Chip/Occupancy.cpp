//===- Occupancy.cpp - Occupancy for a register footprint -----------------===//

#include "Chip/Occupancy.h"
#include "Chip/TargetFeatures.h"
#include "Support/Recovery.h"
#include "llvm/Support/MathExtras.h"
#include <algorithm>

using namespace llvm;
using namespace llvm::KGPU;

static unsigned value(E_KGPU_VALUE_ID Id) { return getTargetFeatureValue(Id); }

static unsigned divide(unsigned A, unsigned B) { return B ? A / B : 0; }

static unsigned divideUp(unsigned A, unsigned B) {
  return B ? divideCeil(A, B) : 0;
}

unsigned KGPU::getNumFibersInWave(WaveSizeMode Mode) {
  return value(KV_WAVE_SIZE) * (Mode == Wavesize_Double ? 2 : 1);
}

unsigned KGPU::getNumWaves(unsigned Footprint, WaveSizeMode Mode) {
  unsigned Max = value(KV_WAVE_SLOTS);
  if (Footprint == 0)
    return Max;
  unsigned PerWave = Footprint * (Mode == Wavesize_Double ? 2 : 1);
  return std::min(value(KV_SHADER_PROCESSORS) *
                      (value(KV_MAX_GPR_FOOTPRINT) / PerWave),
                  Max);
}

unsigned KGPU::getMaxQuadsForWaves(unsigned Waves) {
  unsigned Quads = MaxQuads;
  while (Quads && getNumWaves(Quads, Wavesize_Single) < Waves)
    --Quads;
  return Quads;
}

unsigned KGPU::getMaxFootprint(WaveSizeMode Mode) {
  return std::min(value(KV_MAX_GPR_FOOTPRINT) /
                      (Mode == Wavesize_Double ? 2 : 1),
                  MaxQuads);
}

unsigned KGPU::getNumScalarGPRsInHalfMode() {
  unsigned Quads = value(KV_MAX_GPR_FOOTPRINT);
  return Quads > 97 ? 192 : 2 * Quads / 4 * 4;
}

bool KGPU::workGroupSizeMayNeedReuseGPR(unsigned WorkGroupSize) {
  if (WorkGroupSize <= 256)
    return false;
  unsigned Processors = value(KV_SHADER_PROCESSORS);
  unsigned Fibers = getNumFibersInWave(Wavesize_Double);
  unsigned Waves = divideUp(divideUp(WorkGroupSize, Fibers), Processors);
  return divide(divide(value(KV_REGISTER_FILE_SIZE), Processors),
                Waves * Fibers) < 12;
}

/// Registers of one shader processor.
static unsigned getProcessorRegisters() {
  return divide(value(KV_REGISTER_FILE_SIZE), value(KV_SHADER_PROCESSORS));
}

unsigned KGPU::getGPRLimitInWaves(unsigned Threads, WaveSizeMode Mode) {
  unsigned Fibers = getNumFibersInWave(Mode);
  unsigned Waves =
      divideUp(divideUp(Threads, Fibers), value(KV_SHADER_PROCESSORS));
  return std::min(divide(getProcessorRegisters(), Fibers * Waves), MaxQuads);
}

unsigned KGPU::getGPRLimitWithReuse(WaveSizeMode Mode) {
  // A few resident waves per processor are enough.
  const unsigned Waves = value(KV_SHADER_PROCESSORS) < 2 ? 4 : 2;
  return std::min(
      divide(getProcessorRegisters(), Waves * getNumFibersInWave(Mode)),
      MaxQuads);
}

unsigned KGPU::getThreadGPRLimit(unsigned Threads, bool AllowReuse) {
  const bool FitsInSingle =
      Threads <= value(KV_WAVE_SLOTS) * getNumFibersInWave(Wavesize_Single);
  if (AllowReuse && workGroupSizeMayNeedReuseGPR(Threads))
    return getGPRLimitWithReuse(FitsInSingle ? Wavesize_Single
                                             : Wavesize_Double);
  const unsigned Limit = getGPRLimitInWaves(Threads, Wavesize_Double);
  return FitsInSingle
             ? std::max(Limit, getGPRLimitInWaves(Threads, Wavesize_Single))
             : Limit;
}

WaveSizeMode KGPU::getWaveSizeFromHWRules(LLVM_Shader_Type Shader,
                                          unsigned Footprint,
                                          unsigned WorkGroupSize,
                                          bool HasBarrier, bool ReusesGPRs) {
  if (Shader != Shader_Kernel && Shader != Shader_Pixel)
    return Wavesize_Single;
  if (getMaxFootprint(Wavesize_Double) < Footprint)
    return Wavesize_Single;
  if (ReusesGPRs && getGPRLimitWithReuse(Wavesize_Double) < Footprint)
    return Wavesize_Single;
  if (!HasBarrier)
    return Wavesize_Unknown;
  if (getNumFibersInWave(Wavesize_Single) * value(KV_WAVE_SLOTS) <
      WorkGroupSize)
    return Wavesize_Double;
  // Without time-sharing, all waves of the group have their registers at once.
  if (!ReusesGPRs && WorkGroupSize &&
      getGPRLimitInWaves(WorkGroupSize, Wavesize_Double) < Footprint)
    return Wavesize_Single;
  return Wavesize_Unknown;
}
