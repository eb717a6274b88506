//===- LineReport.cpp - Print the cycles of source lines ------------------===//

#include "LineReport.h"
#include "Formats/ObjectSections.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/LineIterator.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/Path.h"
#include <map>

using namespace llvm;
using namespace model;
using Share = CycleCounts::Share;

namespace {

/// The mapping from instructions to source lines.
class LineTable {
public:
  using Line =
      std::pair<uint32_t, uint32_t>; ///< Index of the file, line number.

  explicit LineTable(const _cl_compiler_program &Program);
  std::map<Line, Share> addUp(ArrayRef<Share> Shares) const;
  void print(raw_ostream &OS, Line L) const;

private:
  ArrayRef<KGPUSrcCodeMapEntry> Entries;
  ArrayRef<KGPUSrcCodeFilePath> Files;
};

} // namespace

LineTable::LineTable(const _cl_compiler_program &Program) {
  const auto Section = findSection(getObjectBytes(*Program.obj_buffer),
                                   SECT_SRC_CODE_INTERLEAVE);
  if (!Section || !Section->Count)
    return;
  const auto *Counts = recordAt<KGPUObj::u32>(Section->Bytes, 0, 2);
  const size_t Start = 2 * sizeof(*Counts);
  Entries = {recordAt<KGPUSrcCodeMapEntry>(Section->Bytes, Start, Counts[1]),
             Counts[1]};
  Files = {recordAt<KGPUSrcCodeFilePath>(
               Section->Bytes, Start + Entries.size() * sizeof(Entries[0]),
               Counts[0]),
           Counts[0]};
}

std::map<LineTable::Line, Share>
LineTable::addUp(ArrayRef<Share> Shares) const {
  std::map<Line, Share> Sums;
  const KGPUSrcCodeMapEntry *Next = Entries.begin();
  Line Current(~0u, 0);
  for (uint32_t Position = 0; Position < Shares.size(); ++Position) {
    for (; Next != Entries.end() && Next->PC <= Position; ++Next)
      Current = {Next->FileIndex, Next->Line};
    Sums[Current] += Shares[Position];
  }
  return Sums;
}

void LineTable::print(raw_ostream &OS, Line L) const {
  if (L.first >= Files.size()) {
    OS << "no line\n";
    return;
  }
  const StringRef Path = Files[L.first].Path;
  OS << sys::path::filename(Path) << ':' << L.second;
  if (const auto File = MemoryBuffer::getFile(Path)) {
    line_iterator Text(**File, /*SkipBlanks=*/false);
    while (!Text.is_at_end() && Text.line_number() != L.second)
      ++Text;
    if (!Text.is_at_end())
      OS << "  " << Text->trim();
  }
  OS << '\n';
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
  OS << format("%.0f cycles a wave, limited by its ", Cost.Each)
     << Limits[Cost.Limit] << "\n  share    busy   waits  memory\n";

  const LineTable Table(Program);
  const auto Sums = Table.addUp(C.Shares);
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
