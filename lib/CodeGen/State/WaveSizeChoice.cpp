//===- WaveSizeChoice.cpp - Single or double waves for a shader -----------===//

#include "Chip/TargetFeatures.h"
#include "CodeGen/State/ModuleState.h"
#include "Support/Recovery.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

class WaveSizeRules {
public:
  WaveSizeRules(const KGPUModuleState &State, unsigned Footprint,
                unsigned WorkGroupSize)
      : Opts(State.CompileOpts), Footprint(Footprint),
        WorkGroupSize(WorkGroupSize), HasBarrier(State.HasBarrier),
        ReusesGPRs(State.ReusesGPRs), Current(State.getWaveSizeMode()) {
    for (const auto &Function : State.getInstrStats()) {
      Times.Busy += Function.second.Busy;
      Times.Waiting += Function.second.Waiting;
    }
  }

  WaveSizeMode chooseSubGroups() const;
  WaveSizeMode chooseUnified() const;
  WaveSizeMode chooseVulkan() const;
  WaveSizeMode chooseGL() const;
  WaveSizeMode chooseDX() const;

private:
  bool isPixel() const { return Opts.Program.isPixel(); }
  bool isCompute() const { return Opts.Program.isCompute(); }
  WaveSizeMode getFromHardware() const {
    return getWaveSizeFromHWRules(Opts.Program.Shader, Footprint,
                                  isPixel() ? 0 : WorkGroupSize, HasBarrier,
                                  ReusesGPRs);
  }
  bool fitsInSingleWave() const {
    return WorkGroupSize &&
           WorkGroupSize <= getNumFibersInWave(Wavesize_Single);
  }
  WaveSizeMode doubleUpTo(unsigned Most) const {
    return Footprint <= Most ? Wavesize_Double : Wavesize_Single;
  }
  double getWavesPerProcessor(WaveSizeMode Mode) const {
    return getNumWaves(Footprint, Mode) /
           std::max(getTargetFeatureValue(KV_SHADER_PROCESSORS), 1u);
  }
  /// Cycles for the lanes of a double wave on a full processor. It takes twice
  /// as long for each instruction, but waits only once.
  double getTime(WaveSizeMode Mode) const {
    const double Busy = Mode * Times.Busy;
    return std::max(Busy, (Busy + Times.Waiting) / getWavesPerProcessor(Mode)) *
           Wavesize_Double / Mode;
  }
  /// A quarter of the file, so that two double waves stay resident.
  static unsigned getQuarterOfFile() {
    return getTargetFeatureValue(KV_MAX_GPR_FOOTPRINT) / 4;
  }

  static unsigned getRegistersAtFullOccupancy() {
    const KGPUTargetFeatures &Chip = getTargetFeatures();
    unsigned Waves = Chip.getUnsignedValue(KV_WAVE_SLOTS) /
                     std::max(Chip.getUnsignedValue(KV_SHADER_PROCESSORS), 1u);
    return Chip.getUnsignedValue(KV_MAX_GPR_FOOTPRINT) / std::max(Waves, 1u);
  }

  const CompileOptions &Opts;
  const unsigned Footprint;
  const unsigned WorkGroupSize;
  const bool HasBarrier;
  const bool ReusesGPRs;
  const WaveSizeMode Current;
  InstrStats Times;
};

} // namespace

/// Nothing but the registers can be in the way: inputs and outputs have theirs
/// whatever the budget is.
WaveSizeMode WaveSizeRules::chooseSubGroups() const {
  return Footprint <= getRegisterRoom(Opts.SubGroupWaves) ? Opts.SubGroupWaves
                                                          : Wavesize_Single;
}

/// For shaders whose footprint is known.
WaveSizeMode WaveSizeRules::chooseUnified() const {
  if (WaveSizeMode Mode = getFromHardware())
    return Mode;
  if (Opts.WaveSizeRequest && Current)
    return Current;
  if (!isPixel() && WorkGroupSize <= getNumFibersInWave(Wavesize_Single))
    return Wavesize_Single;
  if (getWavesPerProcessor(Wavesize_Single) <
      2 * getWavesPerProcessor(Wavesize_Double))
    return Wavesize_Double;
  return getTime(Wavesize_Single) < getTime(Wavesize_Double) ? Wavesize_Single
                                                             : Wavesize_Double;
}

WaveSizeMode WaveSizeRules::chooseVulkan() const {
  if (WaveSizeMode Mode = getFromHardware())
    return Mode;
  if (Current)
    return Current;
  if (!isPixel() && fitsInSingleWave())
    return Wavesize_Single;
  if (!Footprint)
    return Wavesize_Unknown;
  unsigned Most =
      getTargetFeatureFlag(KF_LARGE_DOUBLE_WAVE_FOOTPRINT) ? MaxQuads : 32;
  return doubleUpTo(std::min(getQuarterOfFile(), Most));
}

WaveSizeMode WaveSizeRules::chooseGL() const {
  if (!isCompute() && !isPixel())
    return Current ? Current : Wavesize_Single;
  if (std::min(getQuarterOfFile(), MaxQuads) < Footprint)
    return Wavesize_Single;
  if (Footprint && isCompute() && HasBarrier && WorkGroupSize > 512)
    return Wavesize_Double;
  if (Current)
    return Current;
  if (isPixel())
    return Footprint ? Wavesize_Double : Wavesize_Unknown;
  return WorkGroupSize > 256 ? Wavesize_Double : Wavesize_Single;
}

WaveSizeMode WaveSizeRules::chooseDX() const {
  if (WaveSizeMode Mode = getFromHardware())
    return Mode;
  if (Opts.WaveSizeRequest && Current)
    return Current;
  unsigned Full = getRegistersAtFullOccupancy();
  if (isPixel())
    return Full < Footprint ? Wavesize_Single : Current;
  if (!isCompute()) {
    KCLC_ASSERT(Current != Wavesize_Unknown &&
                "DX should have set wavesize already");
    return Current;
  }
  if (fitsInSingleWave())
    return Wavesize_Single;
  if (WorkGroupSize > 512 && HasBarrier)
    return Wavesize_Double;
  return Footprint ? doubleUpTo(Full) : Current;
}

WaveSizeMode KGPUModuleState::chooseWaveSize(unsigned Footprint) {
  if (!CompileOpts.Program.isNewGraphics())
    return WaveSize;
  auto [X, Y, Z] = CurrentWorkGroupSize;
  WaveSizeRules Rules(*this, Footprint, X * Y * Z);
  if (CompileOpts.SubGroupWaves)
    WaveSize = Rules.chooseSubGroups();
  else if (Footprint && CompileOpts.EnableWavesizeSelection)
    WaveSize = Rules.chooseUnified();
  else if (CompileOpts.Program.isDX11())
    WaveSize = Rules.chooseDX();
  else if (CompileOpts.EnableBalancing)
    WaveSize = Rules.chooseVulkan();
  else
    WaveSize = Rules.chooseGL();
  return WaveSize;
}
