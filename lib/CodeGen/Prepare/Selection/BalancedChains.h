//===- BalancedChains.h - Balance chains (tree height reduction) ----------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_BALANCEDCHAINS_H
#define KCLC_CODEGEN_PREPARE_SELECTION_BALANCEDCHAINS_H

namespace llvm {
class BasicBlock;

namespace KGPU {

/// Balances chains of xors, floating-point additions, minima and maxima in
/// \p Block, where they can be reassociated.
bool balanceChains(BasicBlock &Block);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_BALANCEDCHAINS_H
