//===- StatisticsTest.cpp - Test the instruction statistics ---------------===//

#include "Reports/InstrProfiler.h"
#include "llvm/ADT/SmallString.h"
#include "llvm/Support/raw_ostream.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace MultiRun;

/// Returns a word with \p Value in the bits from \p First on.
static constexpr uint64_t at(unsigned First, uint64_t Value) {
  return Value << First;
}

static StaticOBJStats count(std::initializer_list<uint64_t> Words,
                            uint32_t Architecture = 4) {
  StaticOBJStats Stats;
  Stats.Architecture = Architecture;
  KGPUProfilerStatus Status;
  for (uint64_t Word : Words)
    KGPUInstrProfiler::profileShaderInstructions(Word, Stats, &Status);
  return Stats;
}

static StaticOBJStats getSample() {
  StaticOBJStats Stats;
  for (Stat S : {Stat::EIPosition, Stat::EOLMPosition, Stat::EOGMPosition,
                 Stat::EOSTSCPosition})
    Stats.Main[S] = {};
  Stats.Preamble[Stat::AllInstructions] = {2, 5};
  Stats.Preamble[Stat::T_idx] = {1, 0};
  Stats.Main[Stat::AllInstructions] = {12, 30};
  Stats.Main[Stat::ALUs] = {8, 24};
  Stats.Main[Stat::FullRegisters] = {5, 0};
  return Stats;
}

TEST(Statistics, Text) {
  SmallString<512> Text;
  raw_svector_ostream OS(Text);
  getSample().print(OS);
  EXPECT_EQ(Text.str(), R"(
- Instruction stats

  - Preamble stats
    - All Instructions:        2,       5 (rpt), ratio  2.50
        - idx      :        1

  - Main Body stats
    - All Instructions:       12,      30 (rpt), ratio  2.50
      - ALUs          :        8,      24 (rpt), ratio  3.00
    - Full Registers  :        5
)");
  Text.clear();
  StaticOBJStats().print(OS);
  EXPECT_EQ(Text.str(), "\n- Instruction stats\n    - None\n");
}

TEST(Statistics, JSON) {
  SmallString<512> Text;
  raw_svector_ostream OS(Text);
  getSample().printJson(OS);
  EXPECT_EQ(Text.str(), R"(,
"Instruction stats": {
  "Preamble stats": {
    "All Instructions": { "num":"2", "numrpt":"5"
      },
    "idx": {
      "num":"1"
      }
  },

  "Main Body stats": {
    "All Instructions": { "num":"12", "numrpt":"30"
      },
    "ALUs": { "num":"8", "numrpt":"24"
      },
    "Full Registers": { "num":"5"
      }
  }
})");
  Text.clear();
  StaticOBJStats().printJson(OS);
  EXPECT_EQ(Text.str(), ",\n\"Instruction stats\": {     \"None\"\n}");
}

/// Instruction words, with a statistic and the instructions and operations that
/// they add to it.
TEST(Statistics, Words) {
  constexpr uint64_t Flow = 0, Move = at(61, 1), ALU2 = at(61, 2),
                     ALU3 = at(61, 3), Texture = at(61, 5), Memory = at(61, 6),
                     Sync = at(61, 7);
  const struct {
    uint64_t Word;
    uint32_t Architecture;
    Stat Row;
    unsigned Instructions, Operations;
  } Cases[] = {
      {Flow | at(55, 1) | at(40, 3), 4, Stat::FlowInstrs, 4, 0},
      {Flow | at(55, 1) | at(40, 3), 5, Stat::FlowInstrs, 1, 0},
      {Flow | at(55, 2) | 0xFFFFFFF0, 4, Stat::LoopBackedges, 1, 0},
      {Move | at(46, 1) | at(40, 1), 4, Stat::FPConverts, 1, 2},
      {ALU2 | at(43, 1) | at(51, 1), 4, Stat::PostNOPs, 1, 3},
      {ALU2 | at(43, 1) | at(51, 1), 4, Stat::AllInstructions, 1, 4},
      {ALU2 | at(43, 1) | at(40, 1), 4, Stat::PostNOPs, 0, 0},
      {ALU2 | at(53, 24), 4, Stat::MAX, 1, 1},
      {ALU3 | at(55, 4), 4, Stat::ALUs, 1, 1},
      {ALU3 | at(55, 6), 4, Stat::HalfALUs, 1, 1},
      // Sources r1.x, r2.x and r3.x.
      {ALU3 | at(55, 7) | 4 | at(47, 8) | at(16, 12), 4, Stat::ALU3BankConflict,
       1, 1},
      {ALU3 | at(55, 7) | 4 | at(47, 9) | at(16, 12), 4, Stat::ALU3BankConflict,
       0, 0},
      {Texture | at(51, 1) | at(29, 6), 4, Stat::L_bindlessi, 1, 1},
      {Texture | at(54, 8), 4, Stat::T_sampck, 1, 0},
      {Texture | at(54, 8), 5, Stat::T_conv, 1, 0},
      {Texture | at(40, 7), 4, Stat::TextureInstrs, 1, 3},
      {Memory | at(49, 1) | at(24, 3), 4, Stat::L_ldg, 1, 3},
      {Memory | at(49, 1) | at(24, 3), 4, Stat::B_ldgsize, 12, 0},
      // Bypasses the caches of the processor.
      {Memory | at(49, 1) | at(24, 3) | at(30, 3), 4, Stat::B_ldgsize, 12, 0},
      {Memory | at(54, 30) | at(52, 1) | at(49, 1) | at(32, 7), 4,
       Stat::B_memory_ldAllsize, 32, 0},
      {Sync | at(55, 11), 5, Stat::Split, 1, 0},
      {Sync | at(55, 11), 4, Stat::DWP, 0, 0},
  };
  for (const auto &Case : Cases) {
    const StaticOBJStats Stats = count({Case.Word}, Case.Architecture);
    const auto &Counter = Stats.Main[Case.Row];
    EXPECT_EQ(Counter.Instructions, Case.Instructions)
        << std::hex << Case.Word << " row " << unsigned(Case.Row);
    EXPECT_EQ(Counter.Operations, Case.Operations)
        << std::hex << Case.Word << " row " << unsigned(Case.Row);
  }
}

TEST(Statistics, PreambleAndLocks) {
  constexpr uint64_t Start = at(55, 7) | at(49, 1), End = at(55, 8) | at(49, 1),
                     ALU2 = at(61, 2), Lock = at(61, 1) | at(32, 0xF4),
                     Unlock = ALU2 | at(45, 1);
  const StaticOBJStats Stats =
      count({Start, ALU2, End, Lock, ALU2, ALU2, Unlock});
  EXPECT_EQ(Stats.Preamble[Stat::HalfALUs].Instructions, 1u);
  EXPECT_EQ(Stats.Preamble[Stat::AllInstructions].Instructions, 2u);
  EXPECT_EQ(Stats.Main[Stat::HalfALUs].Instructions, 3u);
  EXPECT_EQ(Stats.Main[Stat::EarlyPreamble].Instructions, 1u);
  EXPECT_EQ(Stats.Main[Stat::LockRegion].Instructions, 3u);
  EXPECT_EQ(Stats.Main[Stat::LockRegion].Operations, 3u);
}
