//===- EarlyLoads.h - Loads that no branch avoids ---------------*- C++ -*-===//
//
// Programs compare and skip, and then read on: unrolled loops above all. Each
// load waits for the branch in front of it, though all ways lead to it. Here it
// starts with those in front of the first branch. Other loads of the same
// elements, which only some lanes need, find them there.
//
//     %x = load %p                            %x = load %p
//     br (%x == 97), label %more, label %on   %z = load %p + 1
//   more:                                     br (%x == 97), label %more, ...
//     %y = load %p + 1                  =>  more:
//     ...                                     ...
//   on:                                     on:
//     %z = load %p + 1
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_FLOW_EARLYLOADS_H
#define KCLC_TRANSFORMS_FLOW_EARLYLOADS_H

namespace llvm {
class FunctionPass;

/// Leaves loads that are there twice to the pass that finds common values.
FunctionPass *createEarlyLoadsPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_EARLYLOADS_H
