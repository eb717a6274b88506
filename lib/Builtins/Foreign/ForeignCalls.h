//===- ForeignCalls.h - Functions that other front ends leave undefined ---===//

#ifndef KCLC_BUILTINS_FOREIGN_FOREIGNCALLS_H
#define KCLC_BUILTINS_FOREIGN_FOREIGNCALLS_H

namespace llvm {
class Module;

namespace KGPU {

/// Modules that other front ends made call built-in functions by names of their
/// own, such as _Z3sinf. Afterwards they have those of our front end, and
/// lowerBuiltins() knows them. Kernels get the parameters that the runtime
/// passes.
void resolveBuiltinCalls(Module &M);

/// Gives functions that nobody has defined in a program the meaning that their
/// names have: of C's library, which Clang calls for __builtin_tanf, and of
/// intrinsics. True if lowerBuiltins() has to follow.
bool resolveKnownNames(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_FOREIGN_FOREIGNCALLS_H
