//===- BuiltinTypes.h - Built-in functions in the IR's types --------------===//

#ifndef KCLC_BUILTINS_BUILTINTYPES_H
#define KCLC_BUILTINS_BUILTINTYPES_H

#include "FrontEnd/Language/BuiltinTable.h"

namespace llvm {
class Function;
class FunctionType;
class Module;

namespace KGPU {

/// How the front end declares \p Function. Widths follow the layout of \p M.
FunctionType *getBuiltinType(Module &M, const clang::BuiltinFunction &Function);
Function *declareBuiltin(Module &M, const clang::BuiltinFunction &Function);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_BUILTINTYPES_H
