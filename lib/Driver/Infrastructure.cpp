//===- Infrastructure.cpp - What has to exist before any request ----------===//

#include "Driver/Infrastructure.h"
#include "CodeGen/Pipeline/KGPUPassConfig.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Support/Recovery.h"
#include "Transforms/Pipeline/InitializePasses.h"
#include "llvm/PassRegistry.h"

using namespace llvm;

static bool initialize() {
  sys::installFatalErrorHandler();
  PassRegistry &Registry = *PassRegistry::getPassRegistry();
  KGPU::initializeIRPasses(Registry);
  KGPU::initializeCodeGenPasses(Registry);
  LLVMInitializePavixTargetInfo();
  LLVMInitializePavixTargetMC();
  return true;
}

void llvm::initializeInfrastructure() {
  static const bool Done = initialize();
  (void)Done;
}
