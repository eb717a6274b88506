//===- Passes.h - Preparation of shaders ------------------------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_SHADERS_PASSES_H
#define KCLC_TRANSFORMS_SHADERS_PASSES_H

namespace llvm {
class FunctionPass;
class PassRegistry;

/// Writes each component of an output once, before the return, of which there
/// has to be one only.
FunctionPass *createOutputWritesPass();

void initializeOutputWritesPass(PassRegistry &);

} // namespace llvm

#endif // KCLC_TRANSFORMS_SHADERS_PASSES_H
