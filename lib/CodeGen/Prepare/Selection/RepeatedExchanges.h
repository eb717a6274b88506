//===- RepeatedExchanges.h - Values that lanes exchange twice ---*- C++ -*-===//
//
// Stock passes take exchanges between lanes for accesses to memory: behind a
// loop or a branch lanes may be there that were missing, and an equal call
// gives something else. Within a block all calls find the same lanes.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_REPEATEDEXCHANGES_H
#define KCLC_CODEGEN_PREPARE_SELECTION_REPEATEDEXCHANGES_H

namespace llvm {
class Function;

namespace KGPU {
/// Leaves one of equal exchanges in a block. Says whether there were any.
bool mergeRepeatedExchanges(Function &F);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_REPEATEDEXCHANGES_H
