//===- ClangFunctions.h - What Clang makes of its own functions -----------===//
//
// Clang offers functions of its own in every language, and turns them into
// intrinsics and instructions that the GPU's passes don't know. Here they
// become instructions that those do know, or calls of OpenCL's built-in
// functions, to be lowered in turn.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_BUILTINS_FOREIGN_CLANGFUNCTIONS_H
#define KCLC_BUILTINS_FOREIGN_CLANGFUNCTIONS_H

namespace llvm {
class Module;

namespace KGPU {

void lowerClangFunctions(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_FOREIGN_CLANGFUNCTIONS_H
