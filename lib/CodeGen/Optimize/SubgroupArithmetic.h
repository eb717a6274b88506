//===- SubgroupArithmetic.h - Reductions and scans over lanes ---*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_SUBGROUPARITHMETIC_H
#define KCLC_CODEGEN_OPTIMIZE_SUBGROUPARITHMETIC_H

namespace llvm {
class FunctionPass;

/// Expands what selection left as one instruction: the combination of a value
/// of all lanes, or of the lanes up to each lane.
FunctionPass *createKGPUSubgroupArithmetic();

} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_SUBGROUPARITHMETIC_H
