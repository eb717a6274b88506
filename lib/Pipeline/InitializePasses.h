//===- InitializePasses.h - All passes by their names -----------*- C++ -*-===//

#ifndef KCLC_PIPELINE_INITIALIZEPASSES_H
#define KCLC_PIPELINE_INITIALIZEPASSES_H

namespace llvm {
class PassRegistry;

namespace KGPU {

/// Registers LLVM's passes and our own (Passes.def) and sets their limits,
/// before any request: one that registered itself when it is first made would
/// change the registry while other threads read it.
void initializePasses(PassRegistry &Registry);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_PIPELINE_INITIALIZEPASSES_H
