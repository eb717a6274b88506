//===- ModuleState.cpp - Code generator state of a module -----------------===//

#include "CodeGen/State/ModuleState.h"
#include "Support/Recovery.h"

using namespace llvm;
using namespace llvm::KGPU;

void KGPUModuleState::setRegFileMode(RegisterFileMode M) {
  KCLC_ASSERT((M == RegFile_Undecided || RegFileMode == RegFile_Undecided ||
               RegFileMode == M) &&
              "Inconsistency in register file mode");
  RegFileMode = M;
}

void KGPUModuleState::disablePerWavePrivMemMode(const Function &F) {
  if (PrivMemModeFixed)
    return;
  Functions.set_function_attribute(&F, FuncPrivMemLayout, PrivMem_PerFiber);
  PrivMemModeFixed = true;
}

void KGPUModuleState::restoreToPerFiberPrivMemMode(const Function &F) {
  if (PrivMemModeFixed)
    return;
  disablePerWavePrivMemMode(F);
  WaveSize = WSizeModePerFiberMode;
}
