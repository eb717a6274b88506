//===- LLVMSetup.h - Initialise LLVM for all requests -----------*- C++ -*-===//

#ifndef KCLC_DRIVER_LLVMSETUP_H
#define KCLC_DRIVER_LLVMSETUP_H

namespace llvm {

/// Registers targets and passes. Has to be called before a request uses them:
/// their registries have locks, which a forked child could find locked if a
/// request changed them.
void initializeLLVM();

/// Whether initializeLLVM() has begun.
bool isLLVMInitialized();

/// Frees objects that requests have kept for later ones, and that only
/// simultaneous requests need, and gives unused memory back to the system. Does
/// nothing while a request runs.
void giveMemoryBack();

/// Prints the timings of -time-passes, unless a request still runs.
void printTimings();

} // namespace llvm

#endif // KCLC_DRIVER_LLVMSETUP_H
