//===- WrappedIndexes.h - Aliases of elements whose index wraps -*- C++ -*-===//
//
// What the basic alias analysis says, but for elements whose index may wrap.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_INTERFACE_LIBRARY_WRAPPEDINDEXES_H
#define KCLC_INTERFACE_LIBRARY_WRAPPEDINDEXES_H

#include "llvm/Analysis/AliasAnalysis.h"

namespace llvm {
class BasicAAResult;

namespace KGPU {

AliasResult findSafeAlias(BasicAAResult &Analysis, const MemoryLocation &A,
                          const MemoryLocation &B, AAQueryInfo &Query);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_INTERFACE_LIBRARY_WRAPPEDINDEXES_H
