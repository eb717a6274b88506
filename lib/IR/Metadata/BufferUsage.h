//===- BufferUsage.h - Which constant buffers a shader reads ----*- C++ -*-===//
//
// Constant registers hold parts of them. The driver provides the others only
// for shaders that read them while they run, and learns from this record which
// ones do.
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
  uint32_t NumWords = 0; ///< How much of the others is read.

  /// The first record of a module counts.
  void addTo(Module &M) const;
};

/// For reads of \p Slot that have come since the module got its record.
void noteBufferRead(Module &M, unsigned Slot);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_BUFFERUSAGE_H
