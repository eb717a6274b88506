//===- Passes.cpp - Registration of the passes for OpenCL -----------------===//

#include "Transforms/OpenCL/Passes.h"

using namespace llvm;

void llvm::initializeOpenCLPasses(PassRegistry &Registry) {
  initializeConstantBufferDetectionPass(Registry);
  initializeKernelEliminationPass(Registry);
  initializeKernelSPLockInitPass(Registry);
  initializeKernelStubGenPass(Registry);
  initializePrivateToLocalPass(Registry);
  initializeReleaseOrderingPass(Registry);
  initializeReplaceFDIVPass(Registry);
  initializeReplaceIDIVPass(Registry);
  initializeReplaceNonBootstrapFnsPass(Registry);
  initializeSplitCallGraphPass(Registry);
}
