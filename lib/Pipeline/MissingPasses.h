//===- MissingPasses.h - Passes that do not exist yet -----------*- C++ -*-===//
//
// The pipeline over machine code names this pass in its place and goes on
// without it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PIPELINE_MISSINGPASSES_H
#define KCLC_PIPELINE_MISSINGPASSES_H

namespace llvm {
class Pass;

inline Pass *createKGPUGlobalTexHoist() { return nullptr; }

} // namespace llvm

#endif // KCLC_PIPELINE_MISSINGPASSES_H
