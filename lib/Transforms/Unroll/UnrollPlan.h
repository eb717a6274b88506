//===- UnrollPlan.h - How often each loop is copied (unroll factors) ------===//
//
// The stock unroller knows how to copy loops, and what whole loops fold to.
// Which loops it should copy is decided here, in front of it: by what a
// program, its user and its driver ask for, and by what pays on the GPU.
//
// Without this, real programs take about 1 % longer, and single kernels half as
// long again.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_UNROLLPLAN_H
#define KCLC_TRANSFORMS_UNROLL_UNROLLPLAN_H

namespace llvm {
class FunctionPass;

namespace KGPU {
/// What a user asks for; -1 where nobody has asked.
struct UnrollOptions {
  int Threshold = -1;       ///< instructions of a loop in all its copies
  int Count = -1;           ///< copies of every innermost loop without a pragma
  int PragmaThreshold = -1; ///< for loops with one, where that is more
};
} // namespace KGPU

/// Marks loops for the unroller, which has to follow, and takes first rounds
/// out.
FunctionPass *createUnrollPlanPass(const KGPU::UnrollOptions &Wishes);

} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_UNROLLPLAN_H
