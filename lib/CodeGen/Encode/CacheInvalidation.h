//===- CacheInvalidation.h - Statements against stale code ------*- C++ -*-===//

#ifndef KCLC_CODEGEN_ENCODE_CACHEINVALIDATION_H
#define KCLC_CODEGEN_ENCODE_CACHEINVALIDATION_H

#include <vector>

namespace llvm {
class MachineFunction;

/// Some chips fetch stale code after a change of programs. Kernels that can
/// notice invalidate the instruction cache, which a program does not need that
/// fits into the cache. Takes those statements out of such a program; true when
/// the driver must not preload its code.
bool removeCacheInvalidation(const std::vector<MachineFunction *> &Functions);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_CACHEINVALIDATION_H
