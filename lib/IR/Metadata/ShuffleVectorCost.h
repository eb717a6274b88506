//===- ShuffleVectorCost.h - A cost that users choose -----------*- C++ -*-===//
//
// What one shuffle of a vector costs where a branch could become a choice. The
// option -kstr-if-conversion-shufflevector-cost sets it for a source, and the
// module keeps it until the link.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_SHUFFLEVECTORCOST_H
#define KCLC_IR_METADATA_SHUFFLEVECTORCOST_H

#include <cstdint>

namespace llvm {
class Module;

namespace KGPU {
/// 0 where nobody has chosen one.
uint32_t getShuffleVectorCost(const Module &M);
void setShuffleVectorCost(Module &M, uint32_t Cost);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_SHUFFLEVECTORCOST_H
