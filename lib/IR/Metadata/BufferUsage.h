//===- BufferUsage.h - Constant buffers that a shader reads -----*- C++ -*-===//
//
// Parts of the constant buffers are preloaded to constant registers. The driver
// only binds the buffers themselves if the shader reads them at run time. This
// record tells it which ones the shader reads.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_BUFFERUSAGE_H
#define KCLC_IR_METADATA_BUFFERUSAGE_H

#include <cstdint>

namespace llvm {
class Module;

namespace KGPU {

struct BufferUsage {
  static constexpr char Key[] = "kgpu_cbusagedata";
  static constexpr unsigned NumSlots = 20;

  uint32_t Unread = 0;   ///< A bit for each slot that no instruction reads.
  uint32_t NumWords = 0; ///< The number of words read from the other slots.

  /// Adds the record to \p M. Only the first one of a module is used.
  void addTo(Module &M) const;
};

/// Has to be called for each read of \p Slot that a pass adds after the record.
void recordBufferRead(Module &M, unsigned Slot);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_BUFFERUSAGE_H
