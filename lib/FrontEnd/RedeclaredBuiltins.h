//===- RedeclaredBuiltins.h - Built-in functions that programs declare ----===//

#ifndef KCLC_FRONTEND_REDECLAREDBUILTINS_H
#define KCLC_FRONTEND_REDECLAREDBUILTINS_H

#include "llvm/ADT/StringRef.h"

namespace clang {

class CodeGenerator;
class OpenCLAnalysis;

/// A program may declare a built-in function again, as it is: calls in the
/// module of \p Generator then mean the built-in function, unless the program
/// has a body for it. Needs the parser's scopes.
///
/// Functions with names that are none of the language's keep theirs, and get an
/// attribute with the name of the built-in one.
constexpr llvm::StringLiteral BuiltinNameAttribute = "kgpu.builtin";
void resolveRedeclaredBuiltins(OpenCLAnalysis &Analysis,
                               CodeGenerator &Generator);

} // namespace clang

#endif // KCLC_FRONTEND_REDECLAREDBUILTINS_H
