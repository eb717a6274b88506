//===- NumberedOrder.h - Memory orders by their numbers ---------*- C++ -*-===//

#ifndef KCLC_IR_INTRINSICS_NUMBEREDORDER_H
#define KCLC_IR_INTRINSICS_NUMBEREDORDER_H

#include "llvm/Support/AtomicOrdering.h"

namespace llvm::KGPU {

/// The order that an argument of a fence or an atomic intrinsic names: one of
/// LLVM's own, or one of the two that shaders have besides. These also say
/// whether others must see what was written, or this work-item what others have
/// written.
inline AtomicOrdering getNumberedOrder(uint64_t Number) {
  constexpr uint64_t MakeAvailable = 11, MakeVisible = 12;
  if (Number == MakeAvailable || Number == MakeVisible)
    return AtomicOrdering::AcquireRelease;
  return isValidAtomicOrdering(Number) ? AtomicOrdering(Number)
                                       : AtomicOrdering::NotAtomic;
}

} // namespace llvm::KGPU

#endif // KCLC_IR_INTRINSICS_NUMBEREDORDER_H
