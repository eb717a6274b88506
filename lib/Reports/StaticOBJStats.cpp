//===- StaticOBJStats.cpp - Print instruction statistics ------------------===//

#include "Reports/StaticOBJStats.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;
using namespace MultiRun;

namespace {

struct Row {
  const char *Name;
  uint8_t Indentation, Width;
  bool IsPair, InPreamble;
};

/// A row with a different name or width in the preamble's section.
struct PreambleLabel {
  Stat Id;
  const char *Name;
  uint8_t Width;
};

} // namespace

static constexpr Row Rows[] = {
#define PAIR(ID, NAME, INDENTATION, WIDTH)                                     \
  {NAME, INDENTATION, WIDTH, true, true},
#define SINGLE(ID, NAME, INDENTATION, WIDTH)                                   \
  {NAME, INDENTATION, WIDTH, false, true},
#define MAIN_PAIR(ID, NAME, INDENTATION, WIDTH)                                \
  {NAME, INDENTATION, WIDTH, true, false},
#define MAIN_SINGLE(ID, NAME, INDENTATION, WIDTH)                              \
  {NAME, INDENTATION, WIDTH, false, false},
#include "Reports/Statistics.def"
};

static constexpr PreambleLabel PreambleLabels[] = {
    {Stat::HalfMOVs, "HalfMOVs", 12},
    {Stat::T_idx, "idx", 9},
    {Stat::T_immoff, "immoff", 11},
    {Stat::L_ldgk, "ldgk", 15},
};

StaticOBJStats::StaticOBJStats() {
  for (Stat Position : {Stat::EIPosition, Stat::EOLMPosition,
                        Stat::EOGMPosition, Stat::EOSTSCPosition})
    Main[Position].Instructions = -1; // Not found yet.
}

/// Calls \p Print for each row that isn't 0.
static void forEachRow(const StaticOBJStats &Stats, bool InPreamble,
                       function_ref<void(const Row &, Stat)> Print) {
  const StaticOBJStats::Region &Region =
      InPreamble ? Stats.Preamble : Stats.Main;
  for (unsigned I = 0; I < array_lengthof(Rows); ++I) {
    Row R = Rows[I];
    if (!Region[Stat(I)].Instructions || (InPreamble && !R.InPreamble))
      continue;
    const auto *Label = find_if(PreambleLabels, [&](const PreambleLabel &L) {
      return InPreamble && L.Id == Stat(I);
    });
    if (Label != std::end(PreambleLabels)) {
      R.Name = Label->Name;
      R.Width = Label->Width;
    }
    Print(R, Stat(I));
  }
}

//===----------------------------------------------------------------------===//
// Text
//===----------------------------------------------------------------------===//

static void printLabel(raw_ostream &OS, const Row &R) {
  OS.indent(R.Indentation) << "- " << left_justify(R.Name, R.Width) << ": ";
}

static void printRows(raw_ostream &OS, const StaticOBJStats &Stats,
                      bool InPreamble) {
  forEachRow(Stats, InPreamble, [&](const Row &R, Stat Id) {
    const auto &C = (InPreamble ? Stats.Preamble : Stats.Main)[Id];
    printLabel(OS, R);
    OS << format("%8d", C.Instructions);
    if (R.IsPair)
      OS << format(",%8d (rpt), ratio %5.2f", C.Operations,
                   double(float(C.Operations) / float(C.Instructions)));
    OS << '\n';
  });
}

void StaticOBJStats::print(raw_ostream &OS) const {
  OS << "\n- Instruction stats\n";
  if (!Main[Stat::AllInstructions].Instructions) {
    OS << "    - None\n";
    return;
  }
  if (Preamble[Stat::AllInstructions].Instructions) {
    OS << "\n  - Preamble stats\n";
    printRows(OS, *this, /*InPreamble=*/true);
  }
  OS << "\n  - Main Body stats\n";
  printRows(OS, *this, /*InPreamble=*/false);
  // Printed even if it is 0.
  if (!Main[Stat::FullRegisters].Instructions) {
    printLabel(OS, Rows[unsigned(Stat::FullRegisters)]);
    OS << "       0\n";
  }
}

//===----------------------------------------------------------------------===//
// JSON
//===----------------------------------------------------------------------===//

static void printMembers(raw_ostream &OS, const StaticOBJStats &Stats,
                         bool InPreamble) {
  const char *Separator = "";
  forEachRow(Stats, InPreamble, [&](const Row &R, Stat Id) {
    const auto &C = (InPreamble ? Stats.Preamble : Stats.Main)[Id];
    OS << Separator << "    \"" << R.Name << "\": {"
       << (InPreamble && !R.IsPair ? "\n      " : " ") << "\"num\":\""
       << int32_t(C.Instructions) << '"';
    if (R.IsPair)
      OS << ", \"numrpt\":\"" << int32_t(C.Operations) << '"';
    OS << "\n      }";
    Separator = ",\n";
  });
}

void StaticOBJStats::printJson(raw_ostream &OS) const {
  OS << ",\n\"Instruction stats\": {";
  if (!Main[Stat::AllInstructions].Instructions) {
    OS << "     \"None\"\n}";
    return;
  }
  if (Preamble[Stat::AllInstructions].Instructions) {
    OS << "\n  \"Preamble stats\": {\n";
    printMembers(OS, *this, /*InPreamble=*/true);
    OS << "\n  },\n";
  }
  OS << "\n  \"Main Body stats\": {\n";
  printMembers(OS, *this, /*InPreamble=*/false);
  OS << "\n  }\n}";
}
