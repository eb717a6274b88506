//===- RowCopyLoops.h - Overwrite constant data in a loop -------*- C++ -*-===//
//
// A kernel can overwrite the data of a __constant argument, in rows of 16 bytes
// from a buffer or an image (ConstantCopies.h). If the data is in constant
// registers, one instruction copies all rows. If the data has remained in
// memory, a loop of loads, or texel reads, and stores replaces the copy.
//
//===----------------------------------------------------------------------===//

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
