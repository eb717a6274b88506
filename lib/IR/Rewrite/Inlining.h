//===- Inlining.h - Functions that cannot be called -------------*- C++ -*-===//

#ifndef KCLC_IR_REWRITE_INLINING_H
#define KCLC_IR_REWRITE_INLINING_H

namespace llvm {
class Function;

namespace KGPU {
/// Lets the next inliner put \p F into all its callers, whatever its source
/// says, and remove it.
void forceInlining(Function &F);

/// Puts \p F into its callers and removes it. False when one of them is \p F,
/// or when somebody knows its address.
bool inlineEverywhere(Function &F);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_INLINING_H
