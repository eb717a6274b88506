//===- Checks.h - Rules of OpenCL C that Clang does not know --------------===//

#ifndef KCLC_FRONTEND_CHECKS_H
#define KCLC_FRONTEND_CHECKS_H

namespace clang {

class Decl;
class OpenCLAnalysis;
class Sema;

/// Reports what is wrong in a whole declaration at file level.
void checkDeclaration(Sema &S, OpenCLAnalysis &Analysis, Decl *D);

/// Reports wrong calls of built-in functions in a function's body, and
/// completes the right ones with what their arguments are declared as.
void checkCalls(Sema &S, OpenCLAnalysis &Analysis, Decl *D);

/// Reports "long long", whose size OpenCL keeps for 128-bit integers. To be
/// called before anything is parsed.
void watchForLongLong(Sema &S);

} // namespace clang

#endif // KCLC_FRONTEND_CHECKS_H
