//===- SubGroupOperations.h - Codes of sub-group intrinsics -----*- C++ -*-===//
//
// What the constant operands of the intrinsics mean that lanes exchange values
// with.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_SUBGROUPOPERATIONS_H
#define KCLC_IR_SUBGROUPOPERATIONS_H

namespace llvm {
namespace KGPU {

/// How the second operand of a shuffle finds the other lane.
enum ShuffleMode {
  ShuffleUp,
  ShuffleDown,
  ShuffleRotateUp,
  ShuffleRotateDown,
  ShuffleXor,
  ShuffleIndex
};

/// Lanes that exchange values among themselves: the whole wave, or blocks.
enum ShuffleWidth { WholeWave, BlocksOf4, BlocksOf8 };

/// Named metadata of modules that must not fetch from any lane by one
/// instruction, although the chip can.
constexpr const char *NoArbitraryShuffles = "kgpu.no.arbitrary.shuffles";

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_SUBGROUPOPERATIONS_H
