//===- IntrinsicOperands.h - What operands of intrinsics mean ---*- C++ -*-===//
//
// The numbers of arguments by their names, each in a namespace that is called
// like the intrinsic: getConstantArg(Call, fsample::Mode). Then the codes that
// constant arguments have.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_INTRINSICS_INTRINSICOPERANDS_H
#define KCLC_IR_INTRINSICS_INTRINSICOPERANDS_H

namespace llvm {
namespace KGPU {

#define KCLC_INTRINSIC_ARGUMENTS
#include "IntrinsicTables.inc"
#undef KCLC_INTRINSIC_ARGUMENTS

/// How a dot product of bytes reads its operands.
enum DotMode : unsigned {
  DotSignedX = 1,
  DotSignedY = 2,
  /// The sum is a signed number.
  DotSigned = 4,
  DotSaturate = 8,
  /// The addend is taken away from the products.
  DotSubtract = 16
};

/// What reductions and scans do with the values of a sub-group.
enum SubGroupOperation : unsigned {
  OpAdd,
  OpMul,
  OpSignedMin,
  OpMin, ///< of unsigned integers or floats
  OpSignedMax,
  OpMax, ///< of unsigned integers or floats
  OpAnd,
  OpOr,
  OpXor,
  OpLogicalAnd,
  OpLogicalOr,
  OpLogicalXor
};

/// Which lanes' values a lane gets the result of. Selection passes it on with
/// the operation.
enum SubGroupScan : unsigned {
  ScanAll,       ///< a reduction
  ScanInclusive, ///< those before it and its own
  ScanExclusive  ///< those before it
};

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

/// llvm.kgpu.ldck copies rows of four words for a whole sub-group.
namespace RowCopy {
constexpr unsigned BytesPerRow = 16;
/// The slot of buffers that the hardware does not know.
constexpr int NoSlot = -1;
} // namespace RowCopy

/// llvm.kgpu.ldibk copies texels to the same place.
namespace TexelCopy {
constexpr unsigned ChannelsPerTexel = 4;
/// The word of the sampler that reads them where no instruction copies them.
constexpr unsigned Sampler = 0;
} // namespace TexelCopy

/// Named metadata of modules that must not fetch from any lane by one
/// instruction, although the chip can.
constexpr const char *NoArbitraryShuffles = "kgpu.no.arbitrary.shuffles";

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_INTRINSICS_INTRINSICOPERANDS_H
