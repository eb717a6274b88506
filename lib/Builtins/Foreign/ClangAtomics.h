//===- ClangAtomics.h - Atomic operations by Clang's own functions --------===//

#ifndef KCLC_BUILTINS_FOREIGN_CLANGATOMICS_H
#define KCLC_BUILTINS_FOREIGN_CLANGATOMICS_H

namespace llvm {
class Module;

namespace KGPU {

/// Turns atomic instructions on 8, 16 and 64 bits, and those that have no
/// counterpart on the GPU, into others and into calls of OpenCL's functions.
void lowerClangAtomics(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_FOREIGN_CLANGATOMICS_H
