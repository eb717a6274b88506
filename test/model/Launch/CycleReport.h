//===- CycleReport.h - Print the cycles of a kernel -----------------------===//
//
// Prints a line of figures, which scripts/compare-cycles parses.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_MODEL_CYCLEREPORT_H
#define KCLC_MODEL_CYCLEREPORT_H

#include "Timing.h"
#include "llvm/Support/raw_ostream.h"

namespace model {

/// The resources of a program. Registers are groups of four components.
struct Footprint {
  unsigned CodeWords, PrivateBytes, Registers;
  /// Occupancy: waves on a processor. The waves of the model are single ones,
  /// so a double wave counts twice.
  unsigned Waves;
};

/// The cycles of a wave, as the average over all waves.
struct WaveCost {
  WaveCost(const CycleCounts &C, const Footprint &Needs);

  double Alone; ///< Cycles if no other wave runs.
  double Each;  ///< Cycles per wave on a fully occupied processor.
  /// The resource that limits Each.
  enum { Instructions, Waits, Memory } Limit = Instructions;
};

/// test/kernels/README.md explains the figures.
void printCycles(const CycleCounts &C, const Footprint &Needs,
                 llvm::raw_ostream &OS);

} // namespace model

#endif // KCLC_MODEL_CYCLEREPORT_H
