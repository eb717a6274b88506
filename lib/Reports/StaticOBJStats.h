//===- StaticOBJStats.h - What a program's code consists of -----*- C++ -*-===//
//
// Counters of instructions by class, modifier and memory, and the program's
// figures that bear on speed. The preamble, which runs once for all work-items,
// has counters of its own.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_REPORTS_STATICOBJSTATS_H
#define KCLC_REPORTS_STATICOBJSTATS_H

#include <array>
#include <cstdint>

namespace llvm {
class raw_ostream;
}

namespace MultiRun {

/// The rows of the report.
enum class Stat : uint8_t {
#define PAIR(ID, NAME, INDENTATION, WIDTH) ID,
#define SINGLE(ID, NAME, INDENTATION, WIDTH) ID,
#include "Reports/Statistics.def"
  Count
};

struct StaticOBJStats {
  struct Counter {
    /// Instructions, or whatever a row with a single number counts.
    uint32_t Instructions = 0;
    /// Every repetition counted, and every component of a vector.
    uint32_t Operations = 0;
  };
  class Region {
    std::array<Counter, unsigned(Stat::Count)> Counters;

  public:
    Counter &operator[](Stat S) { return Counters[unsigned(S)]; }
    const Counter &operator[](Stat S) const { return Counters[unsigned(S)]; }
  };

  StaticOBJStats();

  /// Appends the report as text.
  void print(llvm::raw_ostream &OS) const;
  /// Appends the report as a further member of an open JSON object.
  void printJson(llvm::raw_ostream &OS) const;

  uint32_t Architecture = 3;
  Region Main, Preamble;
};

} // namespace MultiRun

#endif // KCLC_REPORTS_STATICOBJSTATS_H
