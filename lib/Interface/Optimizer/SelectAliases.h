//===- SelectAliases.h - Aliases of selects in different iterations -------===//

#ifndef KCLC_INTERFACE_OPTIMIZER_SELECTALIASES_H
#define KCLC_INTERFACE_OPTIMIZER_SELECTALIASES_H

#include "llvm/Analysis/AliasAnalysis.h"

namespace llvm {
class BasicAAResult;

namespace KGPU {

/// As BasicAAResult::alias(), also for two selects with the same condition in
/// different iterations of a loop.
AliasResult getAliasOfSelects(BasicAAResult &Analysis, const MemoryLocation &A,
                              const MemoryLocation &B, AAQueryInfo &Query);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_INTERFACE_OPTIMIZER_SELECTALIASES_H
