//===- IntrinsicOperands.h - Operands of GPU intrinsics ---------*- C++ -*-===//
//
// Names for the argument indexes of intrinsics, in a namespace for each:
// getConstantArg(Call, fsample::Mode). Followed by the values of constant
// arguments.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_INTRINSICS_INTRINSICOPERANDS_H
#define KCLC_IR_INTRINSICS_INTRINSICOPERANDS_H

namespace llvm {
namespace KGPU {

#define KCLC_INTRINSIC_ARGUMENTS
#include "IntrinsicTables.inc"
#undef KCLC_INTRINSIC_ARGUMENTS

/// Flags of dot products of bytes.
enum DotMode : unsigned {
  DotSignedX = 1,
  DotSignedY = 2,
  /// The result is signed.
  DotSigned = 4,
  DotSaturate = 8,
  /// Subtracts the addend from the products.
  DotSubtract = 16
};

/// The operation of sub-group reductions and scans.
enum SubGroupOperation : unsigned {
  OpAdd,
  OpMul,
  OpSignedMin,
  OpMin, ///< Of unsigned integers or floats.
  OpSignedMax,
  OpMax, ///< Of unsigned integers or floats.
  OpAnd,
  OpOr,
  OpXor,
  OpLogicalAnd,
  OpLogicalOr,
  OpLogicalXor
};

/// The lanes whose values a lane combines. Instruction selection passes it on
/// with the operation.
enum SubGroupScan : unsigned {
  ScanAll,       ///< All active lanes: a reduction.
  ScanInclusive, ///< The lanes before it and the lane itself.
  ScanExclusive  ///< The lanes before it.
};

/// How a shuffle computes the source lane from its second operand.
enum ShuffleMode {
  ShuffleUp,
  ShuffleDown,
  ShuffleRotateUp,
  ShuffleRotateDown,
  ShuffleXor,
  ShuffleIndex
};

/// The groups of lanes within which a shuffle exchanges values.
enum ShuffleWidth { WholeWave, BlocksOf4, BlocksOf8 };

/// llvm.kgpu.ldck copies rows of four words, once per sub-group.
namespace RowCopy {
constexpr unsigned BytesPerRow = 16;
/// The slot operand if the source buffer has no slot.
constexpr int NoSlot = -1;
} // namespace RowCopy

/// llvm.kgpu.ldibk copies texels to the same memory.
namespace TexelCopy {
constexpr unsigned ChannelsPerTexel = 4;
/// The sampler word for texel reads on chips without that instruction.
constexpr unsigned Sampler = 0;
} // namespace TexelCopy

/// Named metadata of modules in which shuffles must not use the instruction
/// that reads from any lane, even if the chip has it.
constexpr const char *NoArbitraryShuffles = "kgpu.no.arbitrary.shuffles";

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_INTRINSICS_INTRINSICOPERANDS_H
