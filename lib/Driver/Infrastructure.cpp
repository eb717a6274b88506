//===- Infrastructure.cpp - What has to exist before any request ----------===//

#include "Driver/Infrastructure.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Driver/NamedOptions.h"
#include "Pipeline/InitializePasses.h"
#include "Support/Recovery.h"
#include "llvm/PassRegistry.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/ManagedStatic.h"
#include <cstdlib>

using namespace llvm;

/// Runs when the process ends or unloads the library, and prints the timings
/// and statistics that a developer has asked for. A thread that is still
/// compiling keeps what it needs.
static void KCLCCoreLibCleanUp() {
  if (!NamedOptionsLease::isHeld())
    llvm_shutdown();
}

/// The infrastructure weighs branches as a CPU that predicts them. Here one
/// costs some seven idle cycles, and a side that only some work-items take
/// costs all.
static void makeBranchesDear() {
  const std::pair<StringRef, unsigned> Thresholds[] = {
      {"two-entry-phi-node-folding-threshold", 12},
      {"phi-node-folding-threshold", 4}};
  StringMap<cl::Option *> &Options = cl::getRegisteredOptions();
  for (const auto &[Name, Instructions] : Thresholds)
    static_cast<cl::opt<unsigned> *>(Options.lookup(Name))
        ->setInitialValue(Instructions);
}

static bool initialize() {
  std::atexit(KCLCCoreLibCleanUp);
  sys::installFatalErrorHandler();
  PassRegistry &Registry = *PassRegistry::getPassRegistry();
  KGPU::initializePasses(Registry);
  makeBranchesDear();
  LLVMInitializePavixTargetInfo();
  LLVMInitializePavixTargetMC();
  return true;
}

void llvm::initializeInfrastructure() {
  static const bool Done = initialize();
  (void)Done;
}
