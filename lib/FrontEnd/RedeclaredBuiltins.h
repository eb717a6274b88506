//===- RedeclaredBuiltins.h - Resolve redeclared built-in functions -------===//

#ifndef KCLC_FRONTEND_REDECLAREDBUILTINS_H
#define KCLC_FRONTEND_REDECLAREDBUILTINS_H

#include "llvm/ADT/StringRef.h"

namespace clang {

class CodeGenerator;
class OpenCLAnalysis;

/// The attribute of a function that may be a built-in one, with its name in the
/// library.
constexpr llvm::StringLiteral BuiltinNameAttribute = "kgpu.builtin";

/// Makes calls in the module of \p Generator use the built-in function if the
/// program declares one with the same name and type, but doesn't define it. If
/// isInternalRoutine() holds, another source may define the function: it only
/// gets the attribute. Has to run before the parser is destroyed, since types
/// are looked up in its scopes.
void resolveRedeclaredBuiltins(OpenCLAnalysis &Analysis,
                               CodeGenerator &Generator);

} // namespace clang

#endif // KCLC_FRONTEND_REDECLAREDBUILTINS_H
