//===- Uniformity.h - Divergence analysis -----------------------*- C++ -*-===//
//
// Finds values that are uniform: equal in all active lanes of a wave or, on
// request, in all active work-items of a dispatch. A uniform value may have
// divergent uses, after a loop that the lanes leave in different iterations. So
// passes should query uses:
//
//   for (i = 0; i != get_local_id(0); ++i)     i is uniform in the loop
//     ...
//   a[i] = 0;                                  and divergent after it
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_UNIFORMITY_H
#define KCLC_ANALYSIS_UNIFORMITY_H

#include "llvm/Analysis/DivergenceAnalysis.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/Dominators.h"

namespace llvm {
namespace KGPU {

class Uniformity {
public:
  enum Group { Wave, Dispatch };

  /// Analyses \p F in its current state: changes aren't tracked.
  explicit Uniformity(const Function &F, Group Among = Wave);

  /// Whether \p U has the same value in all active work-items of the group.
  bool isUniform(const Use &U) const {
    return isa<Constant>(U) || (Values && !Values->isDivergentUse(U));
  }

  /// Whether \p I has the same result in all work-items that execute it
  /// together.
  bool isUniform(const Instruction &I) const {
    return Values && !Values->isDivergent(I);
  }

private:
  void analyze(const Function &F, Group Among);

  DominatorTree Dominators;
  PostDominatorTree PostDominators;
  LoopInfo Loops;
  /// Not computed for irreducible control flow, where the analysis wouldn't
  /// terminate.
  Optional<SyncDependenceAnalysis> Joins;
  /// Null if the control flow is irreducible.
  std::unique_ptr<DivergenceAnalysisImpl> Values;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_UNIFORMITY_H
