//===- Parity.h - Recognise parity computations -----------------*- C++ -*-===//
//
// Programs compute the parity of an integer by xoring its halves until one bit
// remains, or with a table for the last bits. The GPU has an instruction that
// counts bits:
//
//   x ^= x >> 16, x ^= x >> 8, x ^= x >> 4       ->  ctpop(x) & 1
//   x ^= x >> 2, x ^= x >> 1, x & 1
//   x ^= x >> 4, (0x6996 >> (x & 15)) & 1        ->  ctpop(x & 255) & 1
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_IDIOMS_PARITY_H
#define KCLC_TRANSFORMS_IDIOMS_PARITY_H

namespace llvm {
class Instruction;
class Value;

namespace KGPU {

/// If the single bit that \p Mask extracts is a parity, inserts a ctpop and
/// returns the replacement of \p Mask. Returns null if that is impossible or
/// saves no instructions.
Value *rewriteParity(Instruction &Mask);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_IDIOMS_PARITY_H
