//===- CycleReport.cpp - Print the cycles of a kernel ---------------------===//

#include "CycleReport.h"
#include "Chip/TargetFeatures.h"
#include "llvm/Support/Format.h"

using llvm::format;
using namespace model;

/// Returns the number of waves that fit on a processor.
static unsigned getNumWaves(unsigned Registers) {
  auto Value = [](E_KGPU_VALUE_ID Id) -> unsigned {
    return getTargetFeatures().getValue(Id);
  };
  return std::min(Value(KV_SHADER_PROCESSORS) *
                      (Value(KV_MAX_GPR_FOOTPRINT) / std::max(Registers, 1u)),
                  Value(KV_WAVE_SLOTS));
}

WaveCost::WaveCost(const CycleCounts &C, const Footprint &Needs)
    : Waves(getNumWaves(Needs.Registers)), Alone(double(C.alone()) / C.Waves),
      Each(double(C.busy()) / C.Waves) {
  if (Each < Alone / Waves) {
    Each = Alone / Waves;
    Limit = Waits;
  }
  const double Memory =
      double(C.MemoryAccesses) / C.Waves * Timing::CyclesPerAccess;
  if (Each < Memory) {
    Each = Memory;
    Limit = WaveCost::Memory;
  }
}

void model::printCycles(const CycleCounts &C, const Footprint &Needs,
                        llvm::raw_ostream &OS) {
  const WaveCost Cost(C, Needs);
  auto Mean = [&](uint64_t Sum) { return double(Sum) / C.Waves; };
  OS << format("%.0f work  %.0f nops  ", Mean(C.Work), Mean(C.Nops))
     << format("(ss) %.0f/%.0f  ", Mean(C.ShortWaits), Mean(C.ShortStall))
     << format("(sy) %.0f/%.0f  ", Mean(C.LongWaits), Mean(C.LongStall))
     << format("%.0f mem  %u words  ", Mean(C.MemoryAccesses), Needs.CodeWords)
     << format("%u private  %u vec4  ", Needs.PrivateBytes, Needs.Registers)
     << format("%u waves  alone %.0f  each %.0f", Cost.Waves, Cost.Alone,
               Cost.Each);
}
