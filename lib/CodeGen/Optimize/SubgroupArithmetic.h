//===- SubgroupArithmetic.h - Expand reductions and scans -------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_SUBGROUPARITHMETIC_H
#define KCLC_CODEGEN_OPTIMIZE_SUBGROUPARITHMETIC_H

namespace llvm {
class FunctionPass;

/// Expands the pseudo-instructions for sub-group reductions and scans.
FunctionPass *createKGPUSubgroupArithmetic();

} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_SUBGROUPARITHMETIC_H
