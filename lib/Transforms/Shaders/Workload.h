//===- Workload.h - Load of each unit of the GPU ----------------*- C++ -*-===//
//
// Estimates how long instructions occupy the memory unit, the texture unit and
// the ALU, which work concurrently.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SHADERS_WORKLOAD_H
#define KCLC_TRANSFORMS_SHADERS_WORKLOAD_H

namespace llvm {
class Instruction;
class LoopInfo;

namespace KGPU {

struct Workload {
  float Memory = 0, Texture = 0, Arithmetic = 0;

  Workload operator+(const Workload &Other) const {
    return {Memory + Other.Memory, Texture + Other.Texture,
            Arithmetic + Other.Arithmetic};
  }
  Workload operator-(const Workload &Other) const {
    return {Memory - Other.Memory, Texture - Other.Texture,
            Arithmetic - Other.Arithmetic};
  }
  /// How unequal the loads are: 0 if they are the same.
  float getImbalance() const;
};

/// The load by \p I, which is higher in loops.
Workload estimateWorkload(const Instruction &I, const LoopInfo &Loops);

/// The load by the texel read \p I if the other unit executed it.
Workload estimateOtherUnit(const Instruction &I, const LoopInfo &Loops);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SHADERS_WORKLOAD_H
