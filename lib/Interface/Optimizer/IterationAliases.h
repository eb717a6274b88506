//===- IterationAliases.h - Aliases of chosen pointers ----------*- C++ -*-===//

#ifndef KCLC_INTERFACE_OPTIMIZER_ITERATIONALIASES_H
#define KCLC_INTERFACE_OPTIMIZER_ITERATIONALIASES_H

#include "llvm/Analysis/AliasAnalysis.h"

namespace llvm {
class BasicAAResult;

namespace KGPU {

/// As BasicAAResult::alias(), also for two pointers that the same condition
/// chooses in different iterations of a loop.
AliasResult getAliasOfIterations(BasicAAResult &Analysis,
                                 const MemoryLocation &A,
                                 const MemoryLocation &B, AAQueryInfo &Query);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_INTERFACE_OPTIMIZER_ITERATIONALIASES_H
