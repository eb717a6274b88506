//===- ShorterChains.h - Arithmetic that waits for less ---------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_SHORTERCHAINS_H
#define KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_SHORTERCHAINS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Computes sums and their multiples in another way where the schedulers would
/// find nothing to do meanwhile. Needs SSA form, and all other folds.
bool shortenChains(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_SHORTERCHAINS_H
