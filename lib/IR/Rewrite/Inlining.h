//===- Inlining.h - Functions that cannot be called -------------*- C++ -*-===//

#ifndef KCLC_IR_REWRITE_INLINING_H
#define KCLC_IR_REWRITE_INLINING_H

#include "llvm/ADT/STLFunctionalExtras.h"

namespace llvm {
class Function;
class Module;

namespace KGPU {
/// Lets the next inliner put \p F into all its callers, whatever its source
/// says, and remove it.
void forceInlining(Function &F);

/// Puts \p F into its callers and removes it. False when one of them is \p F,
/// or when somebody knows its address.
bool inlineEverywhere(Function &F);

/// Lets the entry functions take over those they call, directly or not, for
/// which \p IsMeant is true. Whether there was one.
bool moveToEntry(Module &M, function_ref<bool(Function &)> IsMeant);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_INLINING_H
