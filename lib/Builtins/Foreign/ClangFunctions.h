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

#include "llvm/IR/IRBuilder.h"

namespace llvm {
class Module;

namespace KGPU {

void lowerClangFunctions(Module &M);

/// Where the arguments of some calls have other types, such as pointers into
/// another address space, Clang casts the function. False if \p F has uses that
/// are no calls.
bool findCalls(Function &F, SmallVectorImpl<CallInst *> &Calls);

/// A pointer of type \p To that leads where \p Pointer does. Also for constant
/// memory, which IR can't cast from or to.
Value *castPointer(IRBuilder<> &B, Value *Pointer, Type *To);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_FOREIGN_CLANGFUNCTIONS_H
