#include "Transforms/OpenCL/Passes.h"

using namespace llvm;

void llvm::initializeOpenCLPasses(PassRegistry &Registry) {
  initializeReplaceFDIVPass(Registry);
  initializeReplaceIDIVPass(Registry);
}
