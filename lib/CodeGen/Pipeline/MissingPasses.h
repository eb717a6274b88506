//===- MissingPasses.h - Passes that the pipelines still lack ---*- C++ -*-===//
//
// The pipelines have their final form. A pass that is not built yet stands here
// under its factory's name; whoever builds it deletes its line and includes its
// header in KGPUPassConfig.cpp.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PIPELINE_MISSINGPASSES_H
#define KCLC_CODEGEN_PIPELINE_MISSINGPASSES_H

#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineFunctionPass.h"

namespace llvm {
class KGPUTargetMachine;

// Without these the code is slower or larger, but right: they are left out.

// IR before selection.
inline Pass *createConvertMetadataPass() { return nullptr; }
// Machine code before allocation.
inline Pass *createKGPULIOptimizer() { return nullptr; }
inline Pass *createKGPUGlobalTexHoist() { return nullptr; }
inline Pass *createKGPUScheduler(bool) { return nullptr; }
inline Pass *createKGPUCrossCFGHoist() { return nullptr; }
inline Pass *createKGPUPixelInterpolatorOptimizer() { return nullptr; }
inline Pass *createKGPUMemoryVectorizer() { return nullptr; }
inline Pass *createKGPUCombiner(bool) { return nullptr; }
inline Pass *createKGPUVectorHintPass() { return nullptr; }
// Machine code after allocation.
inline Pass *createKGPUResumeCountPass(bool) { return nullptr; }
inline Pass *createPostRAPass() { return nullptr; }
inline Pass *createKGPUPostRAVectorize() { return nullptr; }
inline Pass *createKGPUAttrInsertionPass() { return nullptr; }
inline Pass *createKGPUBackedgeFixupsPass() { return nullptr; }
inline Pass *createKGPUWavesizeSelectionPass() { return nullptr; }
inline Pass *createKGPUInstructionValidator(KGPUTargetMachine &) {
  return nullptr;
}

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

#endif // KCLC_CODEGEN_PIPELINE_MISSINGPASSES_H
