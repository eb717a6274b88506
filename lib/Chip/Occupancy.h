//===- Occupancy.h - How many waves a register footprint allows -*- C++ -*-===//
//
// All lanes on a shader processor share its registers, so every register that
// a program needs costs resident waves, which hide the latency of memory.
//
// Footprints count vec4 registers per lane, of which there are 48 at most. The
// facts are those of the current chip; a chip without them counts as one where
// nothing fits.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CHIP_OCCUPANCY_H
#define KCLC_CHIP_OCCUPANCY_H

#include "Chip/ProgramKind.h"

namespace llvm {
namespace KGPU {

/// A wave executes one instruction together. Double waves have twice the
/// lanes, each with half the room for registers.
enum WaveSizeMode : uint32_t {
  Wavesize_Unknown = 0,
  Wavesize_Single = 1,
  Wavesize_Double = 2
};

constexpr unsigned MaxQuads = 48;
/// More waves than these have next to nothing left to hide, even where memory
/// is 160 cycles away.
constexpr unsigned EnoughWaves = 8;

unsigned getNumFibersInWave(WaveSizeMode Mode);
/// Resident waves when each lane needs \p Footprint registers.
unsigned getNumWaves(unsigned Footprint, WaveSizeMode Mode);
/// The largest footprint that leaves so many resident single waves.
unsigned getMostQuads(unsigned Waves);
/// The most vec4 registers that a lane can have in such waves.
unsigned getRegisterRoom(WaveSizeMode Mode);
/// Full registers per lane of a double wave.
unsigned getNumScalarGPRsInHalfMode();

/// Whether so large a work-group leaves its lanes too few registers, unless
/// its waves take turns with them.
bool workGroupSizeMayNeedReuseGPR(unsigned WorkGroupSize);
/// The registers that a work-group of \p Threads lanes leaves to each.
unsigned getThreadGPRLimit(unsigned Threads, bool AllowReuse);
/// The same where they run in waves of this size.
unsigned getGPRLimitInWaves(unsigned Threads, WaveSizeMode Mode);
/// The same where such waves take turns, however many there are.
unsigned getGPRLimitInTurns(WaveSizeMode Mode);

/// The wave size that the hardware leaves no choice about, or unknown.
WaveSizeMode getWaveSizeFromHWRules(LLVM_Shader_Type Shader, unsigned Footprint,
                                    unsigned WorkGroupSize, bool HasBarrier,
                                    bool ReusesGPRs);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CHIP_OCCUPANCY_H
