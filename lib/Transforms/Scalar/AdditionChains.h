//===- AdditionChains.h - Hoist the adds of long sums -----------*- C++ -*-===//
//
// Reduces the register pressure of blocks that add up many integers. Moves each
// add of the sum up to the instruction that computes its new addend, which is
// usually dead after the add. Otherwise, the block may keep all addends in
// registers until its end:
//
//   %a = mul ...                      %a = mul ...
//   %b = mul ...                      %s = add %sum, %a
//   %s = add %sum, %a            =>   %b = mul ...
//   %t = add %s, %b                   %t = add %s, %b
//
// Only for long chains of adds that are far enough apart, begin with a PHI and
// end in one, such as the sum of an unrolled loop.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_ADDITIONCHAINS_H
#define KCLC_TRANSFORMS_SCALAR_ADDITIONCHAINS_H

namespace llvm {
class Instruction;

namespace KGPU {

/// Whether \p I is an integer add that only PHIs use: the sum continues in the
/// next iteration of a loop, or after a branch.
bool isChainEnd(const Instruction &I);

/// Hoists the chain of adds that begins with a PHI and ends with \p Sum. In
/// each add, operand 0 has to be the previous sum and operand 1 the addend;
/// with \p InAnyOrder, they may be swapped. Returns false for short chains,
/// whose addends need few registers.
bool hoistAdditions(Instruction &Sum, bool InAnyOrder);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_ADDITIONCHAINS_H
