#include "CodeGen/Late/Passes.h"

using namespace llvm;

void llvm::initializeLatePasses(PassRegistry &Registry) {
  initializeFastLiveVariablesPass(Registry);
  initializeLocalAddrAllocPass(Registry);
  initializePostSchedFixupsPass(Registry);
  initializeConstRegAllocPass(Registry);
  initializeKGPURegRenamerPass(Registry);
  initializeKGPURegUsageInfoCollectorPass(Registry);
  initializePreEmitPass(Registry);
  initializePreLatencyPass(Registry);
  initializeLatencyHandlerPass(Registry);
  initializePostLatencyPass(Registry);
  initializeSafeModeNopInserterPass(Registry);
}
