//===- UniformPromotion.h - Promote uniform values to uniform registers ---===//
//
// In shaders, moves arithmetic with the same result in all lanes from the ALU
// to the scalar unit, which runs concurrently. The results are in uniform
// registers, of which a wave has one set, so that general registers become
// free. Here, $xc80_0 is the constant register c80.x:
//
//   %1:fullrc = IADDri $xc80_0, 5              %1:ugprc = IADDri $xc80_0, 5
//   %2:fullrc = ISHLri %1, 2            =>     %2:ugprc = ISHLri %1, 2
//   %3:fullrc = IADDrr %0, %2                  %3:fullrc = IADDrr %0, %2
//
// Promotes results only in blocks that all lanes execute together: a wave
// executes both sides of a divergent branch, and each side could overwrite the
// registers of the other. Uniform arithmetic in other blocks is hoisted to the
// nearest such block if its operands are available there.
//
// A result is only promoted if each of its users is promoted, too, or can read
// a uniform register. Arithmetic usually can; elementary functions, loads,
// stores and texture instructions can't. Moves and hoisted instructions are
// only promoted together with an operand or a user. If there aren't enough free
// uniform registers, nothing is hoisted. If there still aren't, nothing is
// promoted.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_UNIFORM_UNIFORMPROMOTION_H
#define KCLC_CODEGEN_UNIFORM_UNIFORMPROMOTION_H

namespace llvm {
class FunctionPass;

FunctionPass *createKGPUUPPF();

} // namespace llvm

#endif // KCLC_CODEGEN_UNIFORM_UNIFORMPROMOTION_H
