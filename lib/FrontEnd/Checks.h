//===- Checks.h - Rules of OpenCL C that Clang does not know --------------===//

#ifndef KCLC_FRONTEND_CHECKS_H
#define KCLC_FRONTEND_CHECKS_H

namespace clang {

class ASTContext;
class Decl;
class OpenCLAnalysis;
class Sema;
class SpaceCasts;

/// Reports what is wrong in a whole declaration at file level.
void checkDeclaration(Sema &S, OpenCLAnalysis &Analysis, Decl *D);

/// Reports wrong calls of built-in functions in a function's body, and
/// completes the right ones with what their arguments are declared as.
void checkCalls(Sema &S, OpenCLAnalysis &Analysis, Decl *D);

/// Makes the denormal constants zero that \p D computes with.
void flushDenormalOperands(const ASTContext &Context, Decl *D);

/// Takes constant samplers out of what blocks capture.
void removeSamplerCaptures(ASTContext &Context, Decl *D);

/// Sees every token before the parser does. Reports what single tokens tell:
/// "long long", whose size OpenCL keeps for 128-bit integers, and programs that
/// nest too deeply for the compiler's stack. Completes \p Casts, and gives
/// attributes their names (see AttributeNames). To be called before anything is
/// parsed.
void watchTokens(Sema &S, const SpaceCasts &Casts);

} // namespace clang

#endif // KCLC_FRONTEND_CHECKS_H
