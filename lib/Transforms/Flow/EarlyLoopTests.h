//===- EarlyLoopTests.h - Tests that don't wait for a counter ---*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_FLOW_EARLYLOOPTESTS_H
#define KCLC_TRANSFORMS_FLOW_EARLYLOOPTESTS_H

namespace llvm {
class FunctionPass;

/// Lets the strength reduction of loops keep tests apart from the step of their
/// counter, where a gate ends the iteration (see LoopGates.h). BlockOrder takes
/// back what it leaves.
FunctionPass *createEarlyLoopTestsPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_EARLYLOOPTESTS_H
