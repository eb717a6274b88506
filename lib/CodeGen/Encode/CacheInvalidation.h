//===- CacheInvalidation.h - Remove needless cache invalidation -*- C++ -*-===//
//
// Replaces instructions that invalidate the instruction cache with NOPs, in
// programs that fit into the cache.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_CACHEINVALIDATION_H
#define KCLC_CODEGEN_ENCODE_CACHEINVALIDATION_H

#include <vector>

namespace llvm {
class MachineFunction;

/// On some chips, the instruction cache may contain stale code of another
/// program, so kernels invalidate it by inline assembly. Replaces these
/// statements with NOPs if the program fits into the cache. Returns whether the
/// driver then must not preload the code.
bool removeCacheInvalidation(const std::vector<MachineFunction *> &Functions);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_CACHEINVALIDATION_H
