//===- LoneAccesses.h - Nothing to join with in memory ----------*- C++ -*-===//
//
// The stock vectoriser of loads and stores asks scalar evolution how far each
// access of a block is from all others, which takes 16,000 instructions a pair.
// Few have a neighbour, and a comparison of sums finds those at once.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_LONEACCESSES_H
#define KCLC_ANALYSIS_LONEACCESSES_H

#include "llvm/ADT/DenseSet.h"

namespace llvm {
class Function;
class Instruction;

namespace KGPU {

/// The loads and stores that no other of their block and size starts or ends
/// next to.
DenseSet<const Instruction *> findLoneAccesses(const Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_LONEACCESSES_H
