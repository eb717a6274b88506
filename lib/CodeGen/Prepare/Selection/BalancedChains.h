//===- BalancedChains.h - Chains as trees (tree height reduction) ---------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_BALANCEDCHAINS_H
#define KCLC_CODEGEN_PREPARE_SELECTION_BALANCEDCHAINS_H

namespace llvm {
class BasicBlock;

namespace KGPU {

/// Joins the numbers of long sums, minima and maxima in \p Block in pairs, as
/// far as their order doesn't matter.
bool balanceChains(BasicBlock &Block);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_BALANCEDCHAINS_H
