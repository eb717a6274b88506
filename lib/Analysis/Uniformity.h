//===- Uniformity.h - Values that work-items have in common -----*- C++ -*-===//
//
// A value may be equal for the lanes of each wave. It can lose that on the way
// from its definition to a use: lanes that leave a loop at different times take
// different values of its counter along. So the questions are about uses.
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
  /// Describes \p F as it is now.
  explicit Uniformity(const Function &F);

  /// Whether the active lanes of a wave read the same value there.
  bool isUniformInWave(const Use &U) const {
    return isa<Constant>(U) || (InWave && !InWave->isDivergentUse(U));
  }
  /// Whether the lanes that compute \p I together get the same value.
  bool isUniformInWave(const Instruction &I) const {
    return InWave && !InWave->isDivergent(I);
  }

private:
  void analyze(const Function &F);

  DominatorTree Dominators;
  PostDominatorTree PostDominators;
  LoopInfo Loops;
  SyncDependenceAnalysis Joins;
  /// Null where nothing is known.
  std::unique_ptr<DivergenceAnalysisImpl> InWave;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_UNIFORMITY_H
