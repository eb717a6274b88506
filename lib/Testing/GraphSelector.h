//===- GraphSelector.h - Selection by LLVM's pass ---------------*- C++ -*-===//
//
// LLVM selects a block as a graph, but first offers each instruction to a
// selector of the target. Ours takes them all, so only PHI nodes and the order
// of the work are left to the other pass. It is a check on both, and the place
// where patterns over graphs could grow; the library does without it, as it
// brings 4 MB of code along.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TESTING_GRAPHSELECTOR_H
#define KCLC_TESTING_GRAPHSELECTOR_H

namespace llvm {
class FunctionPass;
class KGPUTargetMachine;

FunctionPass *createKGPUISelDag(KGPUTargetMachine &TM);

} // namespace llvm

#endif // KCLC_TESTING_GRAPHSELECTOR_H
