//===- AtomicOrders.h - Decode memory orders --------------------*- C++ -*-===//

#ifndef KCLC_IR_INTRINSICS_ATOMICORDERS_H
#define KCLC_IR_INTRINSICS_ATOMICORDERS_H

#include "llvm/Support/AtomicOrdering.h"

namespace llvm::KGPU {

/// Decodes the memory order argument of a fence or atomic intrinsic: a value of
/// LLVM's AtomicOrdering, or one of two more for shaders. These also specify
/// whether stores become available to other work-items, or those of other
/// work-items visible.
inline AtomicOrdering decodeMemoryOrder(uint64_t Number) {
  constexpr uint64_t MakeAvailable = 11, MakeVisible = 12;
  if (Number == MakeAvailable || Number == MakeVisible)
    return AtomicOrdering::AcquireRelease;
  return isValidAtomicOrdering(Number) ? AtomicOrdering(Number)
                                       : AtomicOrdering::NotAtomic;
}

} // namespace llvm::KGPU

#endif // KCLC_IR_INTRINSICS_ATOMICORDERS_H
