//===- UniformitySources.h - Sources of divergence --------------*- C++ -*-===//

#ifndef KCLC_ANALYSIS_UNIFORMITYSOURCES_H
#define KCLC_ANALYSIS_UNIFORMITYSOURCES_H

namespace llvm {
class Argument;
class CallInst;
class Instruction;
class Value;

namespace KGPU {

/// The lanes that have the same value of an instruction or argument.
enum class Sharing {
  Operands, ///< Lanes with the same operands.
  Wave,     ///< All lanes of a wave, whatever the operands are.
  Quad,     ///< The four pixels of a quad, whatever the operands are.
  None
};

Sharing getSharing(const Instruction &I);
Sharing getSharing(const Argument &A);

/// Whether \p V is uniform in a quad. Only uses its operands, so that a pass
/// can query it while it changes the function.
bool isUniformInQuad(const Value &V);

/// Whether \p Call returns the value of the lane that operand 1 selects. If
/// that is uniform, so is the result.
bool isIndexedShuffle(const CallInst &Call);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_UNIFORMITYSOURCES_H
