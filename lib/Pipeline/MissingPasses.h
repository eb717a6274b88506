//===- MissingPasses.h - Passes that do not exist yet -----------*- C++ -*-===//
//
// The pipelines over machine code name every pass in its place. A factory in
// this list makes none, and the pipeline goes on without it. Most only speed
// programs up; a program that needs one of the others ends with an internal
// error later, and so do options that ask for a missing analysis. Whoever
// builds a pass takes its line out of here and includes its header in the
// pipeline instead.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PIPELINE_MISSINGPASSES_H
#define KCLC_PIPELINE_MISSINGPASSES_H

#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineFunctionPass.h"

namespace llvm {
class KGPUTargetMachine;

// Passes of the code generator. Without these the code is slower or larger, but
// right: they are left out.

// Machine code before allocation.
inline Pass *createKGPULIOptimizer() { return nullptr; }
inline Pass *createKGPUGlobalTexHoist() { return nullptr; }
inline Pass *createKGPUScheduler(bool) { return nullptr; }
inline Pass *createKGPUPixelInterpolatorOptimizer() { return nullptr; }
inline Pass *createKGPUCombiner(bool) { return nullptr; }
inline Pass *createKGPUVectorHintPass() { return nullptr; }
// Machine code after allocation.
inline Pass *createPostRAPass() { return nullptr; }
inline Pass *createKGPUAttrInsertionPass() { return nullptr; }
inline Pass *createKGPUBackedgeFixupsPass() { return nullptr; }

// Programs need these, or ask for them with an option: the compilation stops
// where they would run.

class MissingPass : public MachineFunctionPass {
public:
  explicit MissingPass(const char *Reason)
      : MachineFunctionPass(ID), Reason(Reason) {}
  bool runOnMachineFunction(MachineFunction &) override {
    KCLC_UNREACHABLE(Reason);
  }

private:
  static inline char ID = 0;
  const char *Reason;
};

inline FunctionPass *createKGPUGlobalRegAlloc(KGPUTargetMachine &) {
  return new MissingPass("the global register allocator is not built");
}
inline Pass *createKGPUEarlyPreamblePass() {
  return new MissingPass("the early preamble is not built");
}
inline Pass *createKGPUUPPF() {
  return new MissingPass("uniform-register promotion is not built");
}
inline Pass *createKGPUScalarEvolution() {
  return new MissingPass("machine scalar evolution is not built");
}
inline Pass *createKGPULocalityAnalysisPass(bool, bool) {
  return new MissingPass("locality analysis is not built");
}
inline Pass *createKGPULMSpillerPass() {
  return new MissingPass("spilling to local memory is not built");
}
inline Pass *createKGPUProfilingInstrumentationPass() {
  return new MissingPass("profiling instrumentation is not built");
}

} // namespace llvm

#endif // KCLC_PIPELINE_MISSINGPASSES_H
