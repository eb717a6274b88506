//===- Workload.h - Workload of each unit of the GPU ------------*- C++ -*-===//
//
// Estimates for how long instructions occupy the memory unit, the texture unit
// and the ALU. These work concurrently, so that Balancing.cpp moves image reads
// between the first two if that makes the three workloads more equal.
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
  /// How much the workloads of the units differ: 0 if they are the same.
  float getImbalance() const;
};

/// The workload that \p I causes. In loops, accesses of memory and textures
/// have a higher weight.
Workload estimateWorkload(const Instruction &I, const LoopInfo &Loops);

/// The workload that the texel read \p I would cause if it moved from the
/// memory unit to the texture unit, or the other way round.
Workload estimateOtherUnit(const Instruction &I, const LoopInfo &Loops);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SHADERS_WORKLOAD_H
