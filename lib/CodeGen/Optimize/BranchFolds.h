//===- BranchFolds.h - Branches on two conditions at once -------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_BRANCHFOLDS_H
#define KCLC_CODEGEN_OPTIMIZE_BRANCHFOLDS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// A branch on "a and b", or "a or b", reads both conditions itself. Leaves
/// computations behind whose results nobody reads.
bool foldBranchesOnPairs(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_BRANCHFOLDS_H
