//===- PlacedBufferRanges.h - Constants that a shader finds -----*- C++ -*-===//
//
// A shader that only sorts triangles runs with the constant registers of the
// one that draws them. The driver lists which parts of the constant buffers
// they hold, one in each node of named metadata; behind them stands the usage
// record of the drawing shader.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_PLACEDBUFFERRANGES_H
#define KCLC_IR_METADATA_PLACEDBUFFERRANGES_H

#include "llvm/ADT/SmallVector.h"

namespace llvm {
class Module;

namespace KGPU {

struct PlacedBufferRange {
  static constexpr char Key[] = "kgpu.cb.scs";
  /// The slot that stands for the program's own literals.
  static constexpr unsigned LiteralSlot = 18;

  unsigned Register, Slot, FirstRow, NumRows; ///< Rows have four components.

  unsigned getEnd() const { return Register + 4 * NumRows; }
};

SmallVector<PlacedBufferRange, 8> getPlacedBufferRanges(const Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_PLACEDBUFFERRANGES_H
