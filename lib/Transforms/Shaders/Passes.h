//===- Passes.h - Preparation of shaders ------------------------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_SHADERS_PASSES_H
#define KCLC_TRANSFORMS_SHADERS_PASSES_H

namespace llvm {
class FunctionPass;
class PassRegistry;

/// Writes each component of an output once, before the return, of which there
/// has to be one only.
FunctionPass *createOutputWritesPass();

/// Discards pixels at the return, of which there has to be one only: for GPUs
/// that cannot interpolate inputs any more afterwards.
FunctionPass *createDeferredKillsPass();

void initializeOutputWritesPass(PassRegistry &);
void initializeDeferredKillsPass(PassRegistry &);

} // namespace llvm

#endif // KCLC_TRANSFORMS_SHADERS_PASSES_H
