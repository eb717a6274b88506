//===- OptionalPasses.h - Leave out passes by name or number ----*- C++ -*-===//
//
// Two options show which optimisation miscompiles a program:
//
//   -leave-out=gvn,kgpu-fold-zero-tests   leaves out these passes and steps
//   -opt-bisect-limit=100                 leaves out all but the first 100
//
// Passes that some programs need always run, and aren't counted
// (RequiredPasses in OptionalPasses.cpp).
//
// The second option is LLVM's: it prints a line for each pass or step, with the
// name for the first one. A limit of -1 only prints. Passes are counted when
// their pipeline is built, and steps (PassSteps.h) when they run on a function.
// The count continues from the compile of a program to its link, and restarts
// after that.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_SUPPORT_OPTIONALPASSES_H
#define KCLC_SUPPORT_OPTIONALPASSES_H

#include "llvm/ADT/StringRef.h"

namespace llvm {
namespace KGPU {

/// Registers -leave-out. Has to be called before options are parsed.
void declareLeaveOut();
/// Whether it has been called. Most processes never set such options.
bool mayHavePassOptions();

/// Whether the options leave out the pass or step with this ID. Counts it.
/// Steps have the name of the function on which they would run.
bool isLeftOut(const void *ID, StringRef Function = "");

/// Whether -opt-bisect-limit is set. Then no pipeline may be reused, since its
/// passes have to be counted again.
bool isCountingPasses();
/// Has to be called after the last pass over a program.
void restartPassCount();

} // namespace KGPU
} // namespace llvm

#endif // KCLC_SUPPORT_OPTIONALPASSES_H
