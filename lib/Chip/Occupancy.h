//===- Occupancy.h - Occupancy for a register footprint ---------*- C++ -*-===//
//
// All waves on a shader processor share its registers: the more registers a
// program uses, the fewer waves are resident to hide memory latency.
//
// A footprint is the number of vec4 registers per lane. The functions use the
// properties of the current chip.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CHIP_OCCUPANCY_H
#define KCLC_CHIP_OCCUPANCY_H

#include "Chip/ProgramKind.h"

namespace llvm {
namespace KGPU {

/// A double wave has twice the lanes, and each lane half the registers.
enum WaveSizeMode : uint32_t {
  Wavesize_Unknown = 0,
  Wavesize_Single = 1,
  Wavesize_Double = 2
};

constexpr unsigned MaxQuads = 48;
/// More waves hide hardly any additional latency, even if a memory access takes
/// 160 cycles.
constexpr unsigned EnoughWaves = 8;

unsigned getNumFibersInWave(WaveSizeMode Mode);
/// Returns the number of resident waves if each lane uses \p Footprint
/// registers.
unsigned getNumWaves(unsigned Footprint, WaveSizeMode Mode);
/// Returns the largest footprint with which \p Waves single waves are resident.
unsigned getMaxQuadsForWaves(unsigned Waves);
/// Returns the largest footprint that a wave of size \p Mode can have.
unsigned getMaxFootprint(WaveSizeMode Mode);
/// Returns the number of full registers per lane of a double wave.
unsigned getNumScalarGPRsInHalfMode();

/// Whether a work-group of this size leaves too few registers for each lane,
/// unless its waves time-share them.
bool workGroupSizeMayNeedReuseGPR(unsigned WorkGroupSize);
/// Returns the largest footprint for a work-group of \p Threads lanes.
unsigned getThreadGPRLimit(unsigned Threads, bool AllowReuse);
/// Returns the largest footprint with which \p Threads lanes are resident at
/// once, in waves of size \p Mode.
unsigned getGPRLimitInWaves(unsigned Threads, WaveSizeMode Mode);
/// Returns the largest footprint if the waves of a work-group time-share
/// registers. It doesn't depend on the size of the group.
unsigned getGPRLimitWithReuse(WaveSizeMode Mode);

/// Returns the only wave size that the hardware allows, or Wavesize_Unknown if
/// it allows both.
WaveSizeMode getWaveSizeFromHWRules(LLVM_Shader_Type Shader, unsigned Footprint,
                                    unsigned WorkGroupSize, bool HasBarrier,
                                    bool ReusesGPRs);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CHIP_OCCUPANCY_H
