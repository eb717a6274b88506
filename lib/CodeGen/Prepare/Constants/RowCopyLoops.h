//===- RowCopyLoops.h - Expand copies of constant data to loops -*- C++ -*-===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_ROWCOPYLOOPS_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_ROWCOPYLOOPS_H

namespace llvm {
class Function;

namespace KGPU {
/// The functions llvm.kgpu.ldck and ldibk overwrite the data of a __constant
/// argument while the kernel runs: they copy rows of 16 bytes from a buffer or
/// an image (ConstantCopies.h). If the argument has been promoted to constant
/// registers, a single instruction does that. This expands the other copies, to
/// data in memory, to a loop in which each lane copies all rows. Reads of
/// images use a descriptor from a table if \p IsBindless is set, otherwise the
/// slot of the image.
bool copyRowsInMemory(Function &F, bool IsBindless);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_ROWCOPYLOOPS_H
