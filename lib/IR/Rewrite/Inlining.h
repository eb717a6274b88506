//===- Inlining.h - Force functions to be inlined ---------------*- C++ -*-===//

#ifndef KCLC_IR_REWRITE_INLINING_H
#define KCLC_IR_REWRITE_INLINING_H

#include "llvm/ADT/STLFunctionalExtras.h"

namespace llvm {
class Function;
class Module;

namespace KGPU {
/// Makes \p F internal and alwaysinline, even if its source has noinline.
void forceInlining(Function &F);

/// Inlines \p F into all callers and erases it. Returns false if \p F is
/// recursive, its address is taken, or a call can't be inlined.
bool inlineEverywhere(Function &F);

/// Inlines all functions for which \p ShouldInline returns true, and then their
/// callers if it does so for them, up to the entry functions. Returns whether
/// there were any.
bool inlineIntoEntries(Module &M, function_ref<bool(Function &)> ShouldInline);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_INLINING_H
