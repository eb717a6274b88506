//===- KeptCalls.h - Calls that would bring too many others -----*- C++ -*-===//
//
// The inliner weighs each call alone. It leaves a function short as long as
// that lets all callers take it, and gives them what it calls afterwards: code
// doubles with each level at which functions call the last one twice. Here all
// levels count at once.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_FLOW_KEPTCALLS_H
#define KCLC_TRANSFORMS_FLOW_KEPTCALLS_H

namespace llvm {
class ModulePass;

/// Marks the calls, for the next inliner.
ModulePass *createKeptCallsPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_KEPTCALLS_H
