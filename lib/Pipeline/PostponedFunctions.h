//===- PostponedFunctions.h - Functions that no kernel reaches --*- C++ -*-===//
//
// Programs include headers with hundreds of functions, of which their kernels
// call a few. The others are optimised only when a link brings a kernel that
// reaches them. A module without kernels is a library: all of it is optimised.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PIPELINE_POSTPONEDFUNCTIONS_H
#define KCLC_PIPELINE_POSTPONEDFUNCTIONS_H

#include "llvm/ADT/STLExtras.h"

namespace llvm {
class Function;
class Module;

/// Marks the functions of \p M that no kernel reaches.
void postponeUnreached(Module &M);

/// Takes the mark off the functions that kernels of \p M reach by now, and
/// returns them. The program \p M does without all others if some were marked.
SmallVector<Function *, 0> takePostponed(Module &M);

bool isPostponed(const Function &F);

/// Keeps the passes over \p M from optimising some functions, as long as it
/// exists.
class ScopedOptNone {
public:
  ScopedOptNone(Module &M, function_ref<bool(const Function &)> Holds);
  ~ScopedOptNone();

private:
  Module &M;
};

} // namespace llvm

#endif // KCLC_PIPELINE_POSTPONEDFUNCTIONS_H
