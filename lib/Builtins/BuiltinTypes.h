//===- BuiltinTypes.h - IR types of built-in functions ----------*- C++ -*-===//

#ifndef KCLC_BUILTINS_BUILTINTYPES_H
#define KCLC_BUILTINS_BUILTINTYPES_H

#include "FrontEnd/Language/BuiltinTable.h"

namespace llvm {
class Function;
class FunctionType;
class Module;

namespace KGPU {

/// Returns the type with which the front end declares \p Function. The width of
/// size_t depends on the data layout of \p M.
FunctionType *getBuiltinType(Module &M, const clang::BuiltinFunction &Function);
Function *declareBuiltin(Module &M, const clang::BuiltinFunction &Function);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_BUILTINTYPES_H
