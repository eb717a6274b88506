//===- CountedBits.h - Recognise population counts --------------*- C++ -*-===//
//
// Replaces the masks, shifts and additions by which programs count the set bits
// of an integer with ctpop, for which the GPU has an instruction. The programs
// add adjacent bits, then the sums of adjacent pairs, and so on:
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
// Masks that can't change the result may be missing, as InstCombine removes
// some of them.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_IDIOMS_COUNTEDBITS_H
#define KCLC_TRANSFORMS_IDIOMS_COUNTEDBITS_H

namespace llvm {
class Instruction;
class Value;

namespace KGPU {

/// If \p Last is the last step of such a count, inserts a ctpop and returns the
/// replacement of \p Last. Returns null otherwise. The last step is the last
/// addition, or a truncation or mask of the sum.
Value *rewriteCountedBits(Instruction &Last);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_IDIOMS_COUNTEDBITS_H
