//===- Infrastructure.cpp - What has to exist before any request ----------===//

#include "Driver/Infrastructure.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Driver/NamedOptions.h"
#include "Pipeline/InitializePasses.h"
#include "Pipeline/PassList.h"
#include "Support/Recovery.h"
#include "Support/RequestStack.h"
#include "llvm/PassRegistry.h"
#include "llvm/Support/ManagedStatic.h"
#include <cstdlib>

using namespace llvm;

/// Runs when the process ends or unloads the library, and prints the timings
/// and statistics that a developer has asked for. A thread that is still
/// compiling keeps what it needs.
static void KCLCCoreLibCleanUp() {
  sys::releaseRequestStacks();
  releaseKeptPasses();
  if (!NamedOptionsLease::isHeld())
    llvm_shutdown();
}

static bool initialize() {
  std::atexit(KCLCCoreLibCleanUp);
  sys::installFatalErrorHandler();
  PassRegistry &Registry = *PassRegistry::getPassRegistry();
  KGPU::initializePasses(Registry);
  LLVMInitializePavixTargetInfo();
  LLVMInitializePavixTargetMC();
  return true;
}

void llvm::initializeInfrastructure() {
  static const bool Done = initialize();
  (void)Done;
}
