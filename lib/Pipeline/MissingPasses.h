//===- MissingPasses.h - Passes that do not exist yet -----------*- C++ -*-===//
//
// The pipelines name every pass in its place. A factory in this list makes
// none, and the pipeline goes on without it. Most of these passes only speed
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
#include "llvm/Transforms/Scalar.h"

namespace llvm {
namespace KGPU {

#define KCLC_MISSING_PASS(CREATE)                                              \
  template <typename... Arguments> Pass *CREATE(Arguments &&...) {             \
    return nullptr;                                                            \
  }

// No kernel gains from these, or reaches them: they are for shaders, for
// switches that are always off, or for vectors that scalarisation takes apart
// again.
KCLC_MISSING_PASS(createAdvanceCodeSinkingPass)
KCLC_MISSING_PASS(createBBVectorizePass)
KCLC_MISSING_PASS(createInstPatternMatchPass)
KCLC_MISSING_PASS(createIntrinsicBalancingPass)
KCLC_MISSING_PASS(createLoopLocalizeGlobalsPass)
KCLC_MISSING_PASS(createLowerToKillPass)
KCLC_MISSING_PASS(createMemInstVectorizationPass)
KCLC_MISSING_PASS(createOptInitGlobalsMFPass)
KCLC_MISSING_PASS(createOptInitGlobalsPass)
KCLC_MISSING_PASS(createPartialDelinearizationPass)
KCLC_MISSING_PASS(createSkipOOBAtomicsPass)
KCLC_MISSING_PASS(createSLPVectorizerPass)
// Indexed registers made kernels slower than private memory.
KCLC_MISSING_PASS(createVectorReplAggregatesPass)

// These would make some kernels faster.
KCLC_MISSING_PASS(createArrayCopyElisionPass)
KCLC_MISSING_PASS(createAtomicCoalescePass)
KCLC_MISSING_PASS(createBarrierRemovePass)
KCLC_MISSING_PASS(createDemoteIntegerOpsPass)
KCLC_MISSING_PASS(createKGPUSplitArrayOfStructOptPass)
KCLC_MISSING_PASS(createPromotePointerToImageBufferPass)
KCLC_MISSING_PASS(createResourceVectorizerPass)
KCLC_MISSING_PASS(createShuffleVectorizerPass)

#undef KCLC_MISSING_PASS

// A stock pass holds the place of these.

inline Pass *createScalarReplAggregatesPass(int Threshold, bool LargeArrays) {
  return createSROAPass();
}

} // namespace KGPU

class KGPUTargetMachine;

// Passes of the code generator. Without these the code is slower or larger, but
// right: they are left out.

// IR before selection.
inline Pass *createConvertMetadataPass() { return nullptr; }
// Machine code before allocation.
inline Pass *createKGPULIOptimizer() { return nullptr; }
inline Pass *createKGPUGlobalTexHoist() { return nullptr; }
inline Pass *createKGPUScheduler(bool) { return nullptr; }
inline Pass *createKGPUPixelInterpolatorOptimizer() { return nullptr; }
inline Pass *createKGPUCombiner(bool) { return nullptr; }
inline Pass *createKGPUVectorHintPass() { return nullptr; }
// Machine code after allocation.
inline Pass *createKGPUResumeCountPass(bool) { return nullptr; }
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
