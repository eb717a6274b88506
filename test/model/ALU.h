//===- ALU.h - The arithmetic classes, all lanes at once ------------------===//

#ifndef KCLC_MODEL_ALU_H
#define KCLC_MODEL_ALU_H

#include "Instruction.h"

namespace model {

/// Lanes of the widest wave.
constexpr unsigned MaxLanes = 64;
using LaneMask = uint64_t;

/// One register, or one value on the way, of every lane. 16-bit values lie in
/// the low half, the high half is zero.
struct alignas(64) Lanes {
  uint32_t V[MaxLanes];
};

/// The result of one ALU2, ALU3 or EFU operation in the width of its
/// destination. Sources come as they stand in the registers; lanes that do not
/// take part compute rubbish. A predicate is true where the result is not 0.
void compute(const Instruction &I, const Lanes *Sources, Lanes &Result);

} // namespace model

#endif // KCLC_MODEL_ALU_H
