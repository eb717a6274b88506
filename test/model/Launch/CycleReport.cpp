//===- CycleReport.cpp - Print the cycles of a kernel ---------------------===//

#include "CycleReport.h"
#include "llvm/Support/Format.h"

using llvm::format;
using namespace model;

WaveCost::WaveCost(const CycleCounts &C, const Footprint &Needs)
    : Alone(double(C.alone()) / C.Waves), Each(double(C.busy()) / C.Waves) {
  if (Each < Alone / Needs.Waves) {
    Each = Alone / Needs.Waves;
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
     << format("%u waves  alone %.0f  each %.0f", Needs.Waves, Cost.Alone,
               Cost.Each);
}
