//===- BranchFolds.h - What branches wait for -------------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_CONDITIONS_BRANCHFOLDS_H
#define KCLC_CODEGEN_OPTIMIZE_CONDITIONS_BRANCHFOLDS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// A branch on "a and b", or "a or b", reads both conditions itself, and what
/// computes a condition writes the predicate. Leaves computations behind whose
/// results nobody reads.
bool foldBranchConditions(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_CONDITIONS_BRANCHFOLDS_H
