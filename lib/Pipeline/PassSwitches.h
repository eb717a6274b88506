//===- PassSwitches.h - Options that disable passes -------------*- C++ -*-===//
//
// Named options that disable or replace single passes, such as LLVM's, and
// -leave-out, which disables passes by name. They apply to all pipelines: these
// pass each pass through applyPassSwitches.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PIPELINE_PASSSWITCHES_H
#define KCLC_PIPELINE_PASSSWITCHES_H

namespace llvm {
class Pass;

namespace KGPU {
/// Registers the options. Has to be called before options are parsed.
void declarePassSwitches();

/// Whether -leave-out disables the pass with this ID.
bool isPassDisabled(const void *PassID);

/// Returns the pass to run: \p P itself, a replacement, or null. \p P is
/// deleted if it isn't returned.
Pass *applyPassSwitches(Pass *P);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_PIPELINE_PASSSWITCHES_H
