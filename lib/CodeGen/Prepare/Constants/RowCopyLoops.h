//===- RowCopyLoops.h - Expand copies of constant data to loops -*- C++ -*-===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_ROWCOPYLOOPS_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_ROWCOPYLOOPS_H

namespace llvm {
class Function;

namespace KGPU {
/// A sub-group can replace the constant data behind an argument: one
/// instruction copies rows from a buffer or an image to constant registers
/// (ConstantCopies.h). Expands such copies to loops if the data isn't in
/// constant registers but in memory. \p IsBindless is whether images are
/// accessed by descriptors.
bool copyRowsInMemory(Function &F, bool IsBindless);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_ROWCOPYLOOPS_H
