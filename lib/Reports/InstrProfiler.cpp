//===- InstrProfiler.cpp - Count the instructions of a program ------------===//

#include "Reports/InstrProfiler.h"
#include "Formats/ObjectFormat.h"
#include "Formats/ObjectSections.h"
#include "Reports/WordProfile.h"

using namespace llvm;
using namespace MultiRun;

void KGPUInstrProfiler::profileShaderInstructions(uint64_t Word,
                                                  StaticOBJStats &Stats,
                                                  KGPUProfilerStatus *Status) {
  WordProfile(Word, Stats, Status).run();
}

static void addProgramFigures(const KGPUShaderMetaData &M,
                              StaticOBJStats &Stats) {
  const auto Figure = [&](Stat S) -> uint32_t & {
    return Stats.Main[S].Instructions;
  };
  const bool SinglePool = M.Flags & KGPUShaderMetaData::SinglePool;
  const uint32_t HalfPairs = (M.HalfRegs + 1) / 2;
  const uint32_t Unified = SinglePool
                               ? std::max<uint32_t>(M.FullRegs, HalfPairs)
                               : M.FullRegs + HalfPairs;
  const uint32_t WaveSize = M.WaveInfo & 0xFFFF, WaveMode = M.WaveInfo >> 16;
  const uint32_t Fibers = M.NumWaves * WaveMode * WaveSize;
  Figure(Stat::FullRegisters) += M.FullRegs;
  Figure(Stat::HalfRegisters) += M.HalfRegs;
  Figure(Stat::UGPRRegisters) += M.UGPRs;
  Figure(Stat::SGPRRegisters) += M.Reserved13;
  Figure(Stat::SingleGPRPool) += SinglePool;
  Figure(Stat::UnifiedRegs) += Unified;
  Figure(Stat::ScratchSpace) += M.StackSize;
  Figure(Stat::TotalFootprint) += M.StackSize + 16 * Unified;
  Figure(Stat::MaxNumOfWaves) += M.NumWaves;
  Figure(Stat::PerUSPTP) += M.WaveGroups;
  if (M.Flags & KGPUShaderMetaData::Preamble)
    Figure(Stat::EarlyPreamble) = 2;
  Figure(Stat::WaveSizes) = WaveSize;
  Figure(Stat::WaveSizeMode) = WaveMode;
  Figure(Stat::FiberCount) = Fibers;
  const uint64_t MaxFibers = uint64_t(M.MaxWaves) * WaveSize;
  if (M.MaxWaves)
    Figure(Stat::ShaderProcessorUtilizationPercentage) =
        uint64_t(M.NumWaves) * 100 / M.MaxWaves;
  // Less than half, less than three quarters, or more of the lanes that fit on
  // the chip.
  Figure(Stat::FiberCountPub) = 2 * uint64_t(Fibers) < MaxFibers       ? 1
                                : 4 * uint64_t(Fibers) < 3 * MaxFibers ? 2
                                                                       : 3;
}

StaticOBJStats clang::profile_shader_instructions(ArrayRef<uint8_t> Object) {
  StaticOBJStats Stats;
  const auto *Header = recordAt<KGPUObjHeader>(Object, 0);
  if (!Header || !Object.front())
    return Stats;
  Stats.Architecture = Header->Architecture;
  if (Optional<ObjectSection> Figures = findSection(Object, SECT_METADATA))
    if (const auto *M = recordAt<KGPUShaderMetaData>(Figures->Bytes, 0))
      addProgramFigures(*M, Stats);
  if (Optional<ObjectSection> Code = findSection(Object, SECT_HW_CODE)) {
    KGPUProfilerStatus Status;
    for (uint64_t At = 0; At + sizeof(uint64_t) <= Code->Bytes.size();
         At += sizeof(uint64_t))
      KGPUInstrProfiler::profileShaderInstructions(
          support::endian::read64le(&Code->Bytes[At]), Stats, &Status);
  }
  return Stats;
}
