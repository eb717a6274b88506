//===- LLVMSetup.h - Initialise LLVM for all requests -----------*- C++ -*-===//

#ifndef KCLC_DRIVER_LLVMSETUP_H
#define KCLC_DRIVER_LLVMSETUP_H

namespace llvm {

/// Registers targets and passes. Has to be called before a request uses them:
/// their registries have locks, which a forked child could find locked if a
/// request changed them.
void initializeLLVM();

/// Prints the timings of -time-passes, unless a request still runs.
void printTimings();

} // namespace llvm

#endif // KCLC_DRIVER_LLVMSETUP_H
