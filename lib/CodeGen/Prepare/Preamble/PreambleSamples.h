//===- PreambleSamples.h - Texels that all waves share ----------*- C++ -*-===//
//
// Shaders look up parameters in textures: the preamble fetches such a texel
// once. It runs one lane alone, where neighbours have no coordinates to take a
// level of detail from.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLESAMPLES_H
#define KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLESAMPLES_H

namespace llvm {
class Instruction;

namespace KGPU {

/// Whether the intrinsic fetches texels.
bool isSample(unsigned IntrinsicID);

/// Whether one lane alone can run \p Sample.
bool canSampleAlone(const Instruction &Sample);

/// Lets the copy \p Sample, for which all lanes have the same coordinates, do
/// without neighbours. Returns what gives the texel now.
Instruction &sampleAlone(Instruction &Sample);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLESAMPLES_H
