//===- PreambleSamples.h - Texture samples in preambles ---------*- C++ -*-===//
//
// Some shaders look up parameters in textures, at the same coordinates in all
// lanes. The preamble can sample such a texel once. But it runs in a single
// lane, whose idle neighbours have no coordinates from which the texture unit
// could derive a level of detail. So implicit derivatives become explicit:
// gradients of 0 in pixel shaders, and the first level in compute shaders.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLESAMPLES_H
#define KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLESAMPLES_H

namespace llvm {
class Instruction;

namespace KGPU {

/// Whether the intrinsic samples a texture.
bool isSample(unsigned IntrinsicID);

/// Whether \p Sample can be executed by a single lane.
bool canSampleInPreamble(const Instruction &Sample);

/// Replaces the implicit derivatives of \p Sample, a clone in the preamble
/// whose coordinates are uniform, and returns the new sample. Returns other
/// instructions unchanged.
Instruction &removeImplicitDerivatives(Instruction &Sample);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLESAMPLES_H
