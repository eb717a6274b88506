//===- Reports.h - Print reports of access patterns -------------*- C++ -*-===//
//
// Prints how a function accesses memory, to help programmers find slow
// accesses. For each block, tables contain:
//
// - for each access to a buffer, its offset from the previous access, and the
//   strides between work-items in X and Y
// - the pattern of the accesses to each buffer, such as a row (Shapes.h)
// - hints how to improve locality (Hints.h), except for local memory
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

  /// \p UseLocalIds prefers the local ID to the global one for the strides
  /// between work-items.
  void printGlobal(raw_ostream &OS, bool UseLocalIds) const;
  void printLocal(raw_ostream &OS) const;

private:
  void print(raw_ostream &OS, const AccessLists &Accesses, bool UseLocalIds,
             bool WithHints) const;

  const Function &F;
  ScalarEvolution &SE;
  const LoopInfo &LI;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_ACCESSPATTERNS_REPORTS_H
