//===- LineReport.cpp - Print the cycles of source lines ------------------===//

#include "LineReport.h"
#include "../../tools/LineTable.h"
#include "Chip/TargetFeatures.h"
#include "llvm/Support/Format.h"
#include <map>

using namespace llvm;
using namespace model;
using Share = CycleCounts::Share;

/// Adds up the shares of the instructions of each line.
static std::map<LineTable::Line, Share> addUp(const LineTable &Table,
                                              ArrayRef<Share> Shares) {
  std::map<LineTable::Line, Share> Sums;
  for (uint32_t Position = 0; Position < Shares.size(); ++Position)
    Sums[Table.find(Position)] += Shares[Position];
  return Sums;
}

void model::printLines(const CycleCounts &C, const Footprint &Needs,
                       const _cl_compiler_program &Program, raw_ostream &OS) {
  constexpr size_t MaxLines = 10;
  const WaveCost Cost(C, Needs);
  const auto Measure = [&](const Share &S) {
    return Cost.Limit == WaveCost::Memory  ? S.MemoryAccesses
           : Cost.Limit == WaveCost::Waits ? S.Busy + S.Stall
                                           : S.Busy;
  };
  static const char *const Limits[] = {"instructions", "waits",
                                       "memory accesses"};
  OS << format("%.0f cycles a wave of %u work-items, limited by its ",
               Cost.Each, getTargetFeatureValue(KV_WAVE_SIZE))
     << Limits[Cost.Limit] << "\n";
  if (C.shareOfWriters() < C.UsualShareOfWriters)
    OS << "only " << C.Writers << " of " << C.WorkItems
       << " work-items write to memory\n";
  OS << "  share    busy   waits  memory\n";

  const LineTable Table(Program);
  const auto Sums = addUp(Table, C.Shares);
  std::vector<std::pair<LineTable::Line, Share>> Lines(Sums.begin(),
                                                       Sums.end());
  llvm::stable_sort(Lines, [&](const auto &A, const auto &B) {
    return Measure(A.second) > Measure(B.second);
  });
  uint64_t All = 0;
  for (const auto &[Line, Sum] : Lines)
    All += Measure(Sum);
  Lines.resize(std::min(Lines.size(), MaxLines));
  for (const auto &[Line, Sum] : Lines) {
    if (100 * Measure(Sum) < All)
      break;
    OS << format("%6.0f%%", 100.0 * Measure(Sum) / All);
    for (uint64_t Part : {Sum.Busy, Sum.Stall, Sum.MemoryAccesses})
      OS << format("%8.0f", double(Part) / C.Waves);
    OS << "  ";
    Table.print(OS, Line);
  }
}
