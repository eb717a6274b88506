//===- PostponedFunctions.h - Optimise only functions that kernels use ----===//
//
// Programs include headers with hundreds of functions, of which their kernels
// use a few. The others are postponed: the module pipeline skips most of them
// until a link adds a kernel that uses them. A module without kernels is a
// library, and all of its functions are optimised.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PIPELINE_POSTPONEDFUNCTIONS_H
#define KCLC_PIPELINE_POSTPONEDFUNCTIONS_H

#include "llvm/ADT/STLExtras.h"

namespace llvm {
class Function;
class Module;

/// Marks the functions of \p M that no kernel references, directly or through
/// other functions. Does nothing if \p M has no kernels.
void postponeUnreferenced(Module &M);

/// Unmarks the postponed functions that kernels of \p M reference now, and
/// returns them. If there were postponed functions, erases all functions that
/// no kernel references.
SmallVector<Function *, 0> takePostponed(Module &M);

bool isPostponed(const Function &F);

/// Adds `optnone` to the functions of \p M for which \p ShouldSkip returns
/// true, and removes it again in the destructor.
class ScopedOptNone {
public:
  ScopedOptNone(Module &M, function_ref<bool(const Function &)> ShouldSkip);
  ~ScopedOptNone();

private:
  Module &M;
};

} // namespace llvm

#endif // KCLC_PIPELINE_POSTPONEDFUNCTIONS_H
