//===- ClangAtomics.h - Expand atomic instructions that Clang emits -------===//

#ifndef KCLC_BUILTINS_FOREIGN_CLANGATOMICS_H
#define KCLC_BUILTINS_FOREIGN_CLANGATOMICS_H

namespace llvm {
class Module;

namespace KGPU {

/// Clang's own atomic functions become LLVM instructions on any integer type.
/// Expands those on 8 and 16 bits, and nand, to loops, and those on 64 bits to
/// calls of OpenCL's functions.
void lowerClangAtomics(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_FOREIGN_CLANGATOMICS_H
