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

/// Means of all waves: issue slots with and without an instruction, waits and
/// the cycles that they take, accesses of memory; then what the program needs,
/// the cycles of a wave without others, and those of each when the processor is
/// full.
void printCycles(const CycleCounts &C, const Footprint &Needs,
                 llvm::raw_ostream &OS);

} // namespace model

#endif // KCLC_MODEL_CYCLEREPORT_H
