//===- SSAReport.h - Report statistics about PHIs ---------------*- C++ -*-===//

#ifndef KCLC_DRIVER_OPTIONS_SSAREPORT_H
#define KCLC_DRIVER_OPTIONS_SSAREPORT_H

namespace llvm {
class Module;

namespace KGPU {
struct CompileOptions;

/// Prints whether \p M leaves SSA form before register allocation, with
/// statistics about its PHIs and an estimate of spilling. Does nothing unless
/// an option enables it.
void reportSSADestruction(const Module &M, const CompileOptions &Options);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_DRIVER_OPTIONS_SSAREPORT_H
