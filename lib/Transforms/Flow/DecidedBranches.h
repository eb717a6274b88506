//===- DecidedBranches.h - Branches with one way left -----------*- C++ -*-===//
//
// Where loops become thousands of copies of their bodies, branches that ask for
// the iteration have an answer. Passes that leave functions with thousands of
// blocks alone would leave these alone, though one straight block is left.
//
// Without this, a sorting network of 128 values compiles four times as long,
// and keeps every choice between its steps.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_FLOW_DECIDEDBRANCHES_H
#define KCLC_TRANSFORMS_FLOW_DECIDEDBRANCHES_H

namespace llvm {
class FunctionPass;

/// Removes branches on constants, and makes one block of those in a row.
FunctionPass *createDecidedBranchesPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_DECIDEDBRANCHES_H
