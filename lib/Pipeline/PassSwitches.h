//===- PassSwitches.h - Options that disable passes -------------*- C++ -*-===//
//
// Some named options disable or replace a pass that has no such option itself,
// mostly one of LLVM's. Another one, -leave-out, disables passes by name. All
// pipelines call applyPassSwitches for each pass that they add.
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
