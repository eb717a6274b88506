//===- StaticOBJStats.h - Print instruction statistics ----------*- C++ -*-===//
//
// The numbers of instructions by class, modifier and address space, and
// properties of the program that affect its performance. The preamble has
// separate counters, since it runs only once per dispatch.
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

/// The rows of the report, in Statistics.def.
enum class Stat : uint8_t {
#define PAIR(ID, NAME, INDENTATION, WIDTH) ID,
#define SINGLE(ID, NAME, INDENTATION, WIDTH) ID,
#include "Reports/Statistics.def"
  Count
};

struct StaticOBJStats {
  struct Counter {
    /// The number of instructions, or the value of a SINGLE row.
    uint32_t Instructions = 0;
    /// Counts each repetition, and each component of a vector.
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
  /// Appends the report as a member of an open JSON object.
  void printJson(llvm::raw_ostream &OS) const;

  uint32_t Architecture = 3;
  Region Main, Preamble;
};

} // namespace MultiRun

#endif // KCLC_REPORTS_STATICOBJSTATS_H
