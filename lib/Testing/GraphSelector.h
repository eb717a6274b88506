//===- GraphSelector.h - Selection by SelectionDAGISel ----------*- C++ -*-===//
//
// LLVM's SelectionDAGISel calls the target's FastISel for each instruction
// first. Here that is KGPUFastISel, which selects all of them, so that no DAG
// is built. This tests that the selector also works in LLVM's pass, to which
// DAG patterns could be added. The library doesn't contain the pass, which
// would add 4 MB of code.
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
