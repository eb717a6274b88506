//===- ForeignCalls.h - Resolve calls of other front ends -------*- C++ -*-===//

#ifndef KCLC_BUILTINS_FOREIGN_FOREIGNCALLS_H
#define KCLC_BUILTINS_FOREIGN_FOREIGNCALLS_H

namespace llvm {
class Module;

namespace KGPU {

/// Replaces built-in functions with foreign names, such as _Z3sinf, by those
/// that lowerBuiltins() supports: modules of other front ends have different
/// mangling and address spaces. Also lowers the parameters of kernels to those
/// that the runtime passes.
void resolveBuiltinCalls(Module &M);

/// Resolves undefined functions with known names: those of the C library, which
/// Clang calls for __builtin_tanf, runtime routines, and intrinsics. Returns
/// true if lowerBuiltins() has to run again.
bool resolveKnownNames(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_FOREIGN_FOREIGNCALLS_H
