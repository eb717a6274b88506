//===- TrialRun.h - Try in a child what may crash or never end --*- C++ -*-===//

#ifndef KCLC_SUPPORT_TRIALRUN_H
#define KCLC_SUPPORT_TRIALRUN_H

#include "llvm/ADT/STLExtras.h"

namespace llvm {
namespace sys {

/// Runs \p Work in a forked child. Returns false if \p Work does, fails,
/// crashes, or needs more than \p Seconds or 2 GB of memory. Returns true if
/// there can be no child.
bool succeedsInChild(function_ref<bool()> Work, unsigned Seconds);

} // namespace sys
} // namespace llvm

#endif // KCLC_SUPPORT_TRIALRUN_H
