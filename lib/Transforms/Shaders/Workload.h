//===- Workload.h - What the units of the GPU have to do --------*- C++ -*-===//
//
// Memory, textures and arithmetic have units of their own, which work at the
// same time. An instruction's load on them is a guess by its kind.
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
  /// How far the units are from having the same to do: 0 if they have.
  float getImbalance() const;
};

/// Instructions of loops count for more.
Workload estimateWorkload(const Instruction &I, const LoopInfo &Loops);

/// What the read \p I would take by the other unit.
Workload estimateOtherUnit(const Instruction &I, const LoopInfo &Loops);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SHADERS_WORKLOAD_H
