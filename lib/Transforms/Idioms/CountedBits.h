//===- CountedBits.h - Population counts by sums of masked parts ----------===//
//
// Programs add the bits of a number in pairs, the pairs in groups of four, and
// so on. The GPU has an instruction that counts bits:
//
//   %a = and i64 %x, 0x5555555555555555
//   %b = lshr i64 %x, 1
//   %c = and i64 %b, 0x5555555555555555
//   %d = add i64 %a, %c                     ->   %n = ctpop i64 %x
//   ... the same for 2, 4, 8 and 16
//   %u = lshr i64 %s, 32
//   %v = add i64 %s, %u
//   %r = trunc i64 %v to i32                     %r = trunc i64 %n to i32
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_IDIOMS_COUNTEDBITS_H
#define KCLC_TRANSFORMS_IDIOMS_COUNTEDBITS_H

namespace llvm {
class Instruction;
class Value;

namespace KGPU {

/// What \p Last takes from a count, from an instruction that counts; null if it
/// isn't the last step of such sums: an addition, or a truncation or a mask
/// that leaves the low bits of one.
Value *rewriteCountedBits(Instruction &Last);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_IDIOMS_COUNTEDBITS_H
