//===- ShuffleVectorCost.h - If-conversion cost of shufflevector ----------===//
//
// The cost of a shufflevector when a branch could become a select. The option
// -kstr-if-conversion-shufflevector-cost sets it when a source is compiled, and
// a module flag preserves it until the program is linked.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_SHUFFLEVECTORCOST_H
#define KCLC_IR_METADATA_SHUFFLEVECTORCOST_H

#include <cstdint>

namespace llvm {
class Module;

namespace KGPU {
/// Returns 0 if the option wasn't set.
uint32_t getShuffleVectorCost(const Module &M);
void setShuffleVectorCost(Module &M, uint32_t Cost);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_SHUFFLEVECTORCOST_H
