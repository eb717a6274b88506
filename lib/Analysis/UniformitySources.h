//===- UniformitySources.h - What makes values differ -----------*- C++ -*-===//

#ifndef KCLC_ANALYSIS_UNIFORMITYSOURCES_H
#define KCLC_ANALYSIS_UNIFORMITYSOURCES_H

namespace llvm {
class Argument;
class CallInst;
class Instruction;
class Value;

namespace KGPU {

/// Who sees one value, by itself or through its operands.
enum class Sharing {
  Operands, ///< whoever has the same operands
  Wave,     ///< the lanes of a wave, whatever their operands
  Quad,     ///< the same for four neighbouring pixels
  Nobody
};

Sharing getSharing(const Instruction &I);
Sharing getSharing(const Argument &A);

/// Whether the pixels of a quad have the same \p V. Looks at its operands
/// alone, so that a pass can ask while it changes the function.
bool isUniformInQuad(const Value &V);

/// Whether \p Call hands the value of one lane to all, if they agree on the
/// lane. That is its operand 1.
bool isIndexedShuffle(const CallInst &Call);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_UNIFORMITYSOURCES_H
