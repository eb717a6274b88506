//===- SSAReport.h - What joins of values cost the allocator ----*- C++ -*-===//

#ifndef KCLC_DRIVER_OPTIONS_SSAREPORT_H
#define KCLC_DRIVER_OPTIONS_SSAREPORT_H

namespace llvm {
class Module;

namespace KGPU {
struct CompileOptions;

/// Writes to the debug stream whether \p M leaves SSA form in front of the
/// allocator, and what speaks for and against it, if an option asks for that.
void reportSSADestruction(const Module &M, const CompileOptions &Options);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_DRIVER_OPTIONS_SSAREPORT_H
