//===- CycleReport.h - What a program costs -------------------------------===//
//
// One line of figures, which scripts/compare-cycles reads.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_MODEL_CYCLEREPORT_H
#define KCLC_MODEL_CYCLEREPORT_H

#include "Timing.h"
#include "llvm/Support/raw_ostream.h"

namespace model {

/// What a program needs. Registers have four components.
struct Footprint {
  unsigned CodeWords, PrivateBytes, Registers;
};

/// The cycles of a wave, as the mean of all.
struct WaveCost {
  WaveCost(const CycleCounts &C, const Footprint &Needs);

  unsigned Waves; ///< that share a processor
  double Alone;   ///< without others
  double Each;    ///< when the processor is full
  /// What Each comes from.
  enum { Instructions, Waits, Memory } Limit = Instructions;
};

/// test/kernels/README.md explains the figures.
void printCycles(const CycleCounts &C, const Footprint &Needs,
                 llvm::raw_ostream &OS);

} // namespace model

#endif // KCLC_MODEL_CYCLEREPORT_H
