//===- TrialRun.h - Trying what may crash in a child process ----*- C++ -*-===//

#ifndef KCLC_SUPPORT_TRIALRUN_H
#define KCLC_SUPPORT_TRIALRUN_H

#include "llvm/ADT/STLExtras.h"

namespace llvm {
namespace sys {

/// Runs \p Work in a copy of this process. False when it says so, ends with an
/// internal error, crashes, or takes more than \p Seconds or 2 GB of memory.
/// True, too, when no process can tell.
bool succeedsInChild(function_ref<bool()> Work, unsigned Seconds);

} // namespace sys
} // namespace llvm

#endif // KCLC_SUPPORT_TRIALRUN_H
