//===- WrappedIndexes.h - Correct aliases of elements whose index wraps ---===//

#ifndef KCLC_INTERFACE_OPTIMIZER_WRAPPEDINDEXES_H
#define KCLC_INTERFACE_OPTIMIZER_WRAPPEDINDEXES_H

#include "llvm/Analysis/AliasAnalysis.h"

namespace llvm {
class BasicAAResult;

namespace KGPU {

/// As BasicAAResult::alias(), also if the index of an element wraps.
AliasResult getAliasWithWrapping(BasicAAResult &Analysis,
                                 const MemoryLocation &A,
                                 const MemoryLocation &B, AAQueryInfo &Query);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_INTERFACE_OPTIMIZER_WRAPPEDINDEXES_H
