//===- PreloadedBufferRanges.h - Constants shared with the drawing shader -===//
//
// A binning shader runs with the constant registers of the drawing shader. The
// driver lists the ranges of constant buffers in them, one per node of named
// metadata, followed by the usage record of the drawing shader.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_PRELOADEDBUFFERRANGES_H
#define KCLC_IR_METADATA_PRELOADEDBUFFERRANGES_H

#include "llvm/ADT/SmallVector.h"

namespace llvm {
class Module;

namespace KGPU {

struct PreloadedBufferRange {
  static constexpr char Key[] = "kgpu.cb.scs";
  /// The slot number for the literals of the program.
  static constexpr unsigned LiteralSlot = 18;

  unsigned Register, Slot, FirstRow, NumRows; ///< Rows have four components.

  unsigned getEnd() const { return Register + 4 * NumRows; }
};

SmallVector<PreloadedBufferRange, 8> getPlacedBufferRanges(const Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_PRELOADEDBUFFERRANGES_H
