//===- Uniformity.h - Divergence analysis: what lanes have in common ------===//
//
// A value may be equal for the lanes of each wave. It can lose that on the way
// from its definition to a use: lanes that leave a loop at different times take
// different values of its counter along. So the questions are about uses.
//
// The same rules tell what all work-items of a dispatch have in common.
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

  /// Describes \p F as it is now.
  explicit Uniformity(const Function &F, Group Among = Wave);

  /// Whether the active work-items of the group read the same value there.
  bool isUniform(const Use &U) const {
    return isa<Constant>(U) || (Values && !Values->isDivergentUse(U));
  }

  /// Whether those that compute \p I together get the same value.
  bool isUniform(const Instruction &I) const {
    return Values && !Values->isDivergent(I);
  }

private:
  void analyze(const Function &F, Group Among);

  DominatorTree Dominators;
  PostDominatorTree PostDominators;
  LoopInfo Loops;
  /// Its order of blocks takes for ever where a loop has several entries.
  Optional<SyncDependenceAnalysis> Joins;
  /// Null where nothing is known.
  std::unique_ptr<DivergenceAnalysisImpl> Values;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_UNIFORMITY_H
