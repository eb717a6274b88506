//===- AdditionChains.h - Long sums next to what they add (live ranges) ---===//

#ifndef KCLC_TRANSFORMS_SCALAR_ADDITIONCHAINS_H
#define KCLC_TRANSFORMS_SCALAR_ADDITIONCHAINS_H

namespace llvm {
class Instruction;

namespace KGPU {

/// Whether \p I is an integer sum that only later iterations of a loop, or the
/// code behind a branch, go on with.
bool isChainEnd(const Instruction &I);

/// Moves each addition of the chain that ends with \p Sum up to the number that
/// it adds. Returns false for short chains, which hold few registers. The sum
/// so far is the first operand, or with \p InAnyOrder either one.
bool hoistAdditions(Instruction &Sum, bool InAnyOrder);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_ADDITIONCHAINS_H
