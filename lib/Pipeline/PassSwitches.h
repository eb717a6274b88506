//===- PassSwitches.h - Options that disable passes -------------*- C++ -*-===//
//
// Some named options disable or replace a pass, and others leave out any
// optional pass (OptionalPasses.h). Pipelines call applyPassSwitches for the
// passes that they add.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PIPELINE_PASSSWITCHES_H
#define KCLC_PIPELINE_PASSSWITCHES_H

namespace llvm {
class Pass;

namespace KGPU {
/// Registers the options. Has to be called before options are parsed.
void declarePassSwitches();

/// Returns the pass to run: \p P itself, a replacement, or null. \p P is
/// deleted if it isn't returned.
Pass *applyPassSwitches(Pass *P);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_PIPELINE_PASSSWITCHES_H
