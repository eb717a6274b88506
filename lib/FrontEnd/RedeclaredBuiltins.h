//===- RedeclaredBuiltins.h - Built-in functions that programs declare ----===//

#ifndef KCLC_FRONTEND_REDECLAREDBUILTINS_H
#define KCLC_FRONTEND_REDECLAREDBUILTINS_H

namespace clang {

class CodeGenerator;
class OpenCLAnalysis;

/// A program may declare a built-in function again, as it is: calls in the
/// module of \p Generator then mean the built-in function, unless the program
/// has a body for it. Needs the parser's scopes.
void resolveRedeclaredBuiltins(OpenCLAnalysis &Analysis,
                               CodeGenerator &Generator);

} // namespace clang

#endif // KCLC_FRONTEND_REDECLAREDBUILTINS_H
