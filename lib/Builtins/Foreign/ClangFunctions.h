//===- ClangFunctions.h - Lower functions that Clang implements -----------===//
//
// Clang has its own functions in every language (__builtin_ceilf,
// __c11_atomic_fetch_add), and emits intrinsics and instructions for them that
// the GPU's passes don't support. They are lowered to supported instructions,
// or to calls of OpenCL's built-in functions, which are lowered afterwards.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_BUILTINS_FOREIGN_CLANGFUNCTIONS_H
#define KCLC_BUILTINS_FOREIGN_CLANGFUNCTIONS_H

#include "llvm/IR/IRBuilder.h"

namespace llvm {
class Module;

namespace KGPU {

void lowerClangFunctions(Module &M);

/// Collects the calls of \p F, also those through a cast of the function, which
/// Clang emits if argument types differ, for instance in the address space.
/// Returns false if \p F has other uses.
bool findCalls(Function &F, SmallVectorImpl<CallInst *> &Calls);

/// Casts \p Pointer to type \p To. Also supports constant memory, which IR
/// can't cast to or from other address spaces.
Value *castPointer(IRBuilder<> &B, Value *Pointer, Type *To);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_FOREIGN_CLANGFUNCTIONS_H
