//===- ALU.h - Execute ALU and EFU instructions, for all lanes ------------===//

#ifndef KCLC_MODEL_ALU_H
#define KCLC_MODEL_ALU_H

#include "Instruction.h"

namespace model {

/// Lanes of the widest wave.
constexpr unsigned MaxLanes = 64;
using LaneMask = uint64_t;

/// The value of a register in all lanes. 16-bit values are in the low half, and
/// the high half is zero.
struct alignas(64) Lanes {
  uint32_t V[MaxLanes];
};

/// Computes the result of an ALU2, ALU3 or EFU instruction, in the width of its
/// destination. Source modifiers aren't applied to \p Sources yet. The results
/// of inactive lanes are undefined. A predicate is true if the result isn't 0.
void compute(const Instruction &I, const Lanes *Sources, Lanes &Result);

} // namespace model

#endif // KCLC_MODEL_ALU_H
