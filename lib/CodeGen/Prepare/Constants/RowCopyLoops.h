//===- RowCopyLoops.h - Constants that sub-groups copy in memory *- C++ -*-===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_ROWCOPYLOOPS_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_ROWCOPYLOOPS_H

namespace llvm {
class Function;

namespace KGPU {
/// One instruction copies constants for a sub-group, but only into constant
/// registers. Where the program's data have found no room there, the copies
/// become loops over memory. \p IsBindless says how images are named.
bool copyRowsInMemory(Function &F, bool IsBindless);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_ROWCOPYLOOPS_H
