//===- Reports.h - What each block does to its buffers ----------*- C++ -*-===//
//
// For people who look for a program's slow accesses. Three tables of a block
// say how far apart the accesses of each buffer are, which shape they have
// together, and what would bring them closer.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_ACCESSPATTERNS_REPORTS_H
#define KCLC_ANALYSIS_ACCESSPATTERNS_REPORTS_H

#include "Analysis/AccessPatterns/Coordinates.h"

namespace llvm {
class raw_ostream;

namespace KGPU {

class AccessReport {
public:
  AccessReport(const Function &F, ScalarEvolution &SE, const LoopInfo &LI)
      : F(F), SE(SE), LI(LI) {}

  /// How accesses move with the next work-item is asked of local ids where the
  /// function has them and \p StepLocalIds is set, else of global ones.
  void printGlobal(raw_ostream &OS, bool StepLocalIds) const;
  void printLocal(raw_ostream &OS) const;

private:
  void print(raw_ostream &OS, const AccessLists &Accesses, bool StepLocalIds,
             bool WithHints) const;

  const Function &F;
  ScalarEvolution &SE;
  const LoopInfo &LI;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_ACCESSPATTERNS_REPORTS_H
