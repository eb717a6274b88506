//===- ConstantsInfo.h - Running allocator of constant slots ----*- C++ -*-===//

#ifndef KCLC_CODEGEN_STATE_CONSTANTSINFO_H
#define KCLC_CODEGEN_STATE_CONSTANTSINFO_H

#include "llvm/Support/MathExtras.h"

namespace llvm {
namespace KGPU {

/// Counts in whatever unit its users agree on: components of constant
/// registers, everywhere so far.
struct KGPUConstantsInfo {
  uint32_t TotalConstants = 0; ///< The next free slot.
  uint32_t SharedConstBeginReg = 0;
  uint32_t LastStart = 0; ///< Where the latest assignment begins.

  /// An alignment of 0 starts over.
  void align(uint32_t Alignment) {
    TotalConstants = Alignment ? alignTo(TotalConstants, Alignment) : 0;
  }

  /// The first of \p Size slots from a multiple of \p AlignBefore on. What
  /// follows them starts at a multiple of \p AlignAfter.
  uint32_t alignedAssign(uint32_t Size, uint32_t AlignAfter,
                         uint32_t AlignBefore) {
    if (Size == 0)
      return TotalConstants;
    align(AlignBefore);
    LastStart = TotalConstants;
    TotalConstants += Size;
    align(AlignAfter);
    return LastStart;
  }
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_STATE_CONSTANTSINFO_H
