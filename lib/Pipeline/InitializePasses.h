//===- InitializePasses.h - Register passes and set their limits ----------===//

#ifndef KCLC_PIPELINE_INITIALIZEPASSES_H
#define KCLC_PIPELINE_INITIALIZEPASSES_H

namespace llvm {
class PassRegistry;

namespace KGPU {

/// Registers LLVM's passes and our own (Passes.def), and sets the limits of
/// LLVM's. Has to be called before any request: a pass that registers itself
/// when it is first created would modify the registry while other threads read
/// it.
void initializePasses(PassRegistry &Registry);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_PIPELINE_INITIALIZEPASSES_H
