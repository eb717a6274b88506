//===- Parity.h - Whether an odd number of bits is set ----------*- C++ -*-===//
//
// Programs fold a number onto itself until one bit is left, or look that up
// for the last four. The GPU has an instruction that counts bits:
//
//   x ^= x >> 16, x ^= x >> 8, x ^= x >> 4       ->  ctpop(x) & 1
//   x ^= x >> 2, x ^= x >> 1, x & 1
//   (0x6996 >> (x & 15)) & 1                     ->  ctpop(x & 15) & 1
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_IDIOMS_PARITY_H
#define KCLC_TRANSFORMS_IDIOMS_PARITY_H

namespace llvm {
class Instruction;
class Value;

namespace KGPU {

/// The same bit as \p Mask, which takes one bit, from an instruction that
/// counts. Null where that has no fewer steps.
Value *rewriteParity(Instruction &Mask);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_IDIOMS_PARITY_H
