//===- Checks.h - Rules of OpenCL C that Clang does not know --------------===//

#ifndef KCLC_FRONTEND_CHECKS_H
#define KCLC_FRONTEND_CHECKS_H

namespace clang {

class ASTContext;
class Decl;
class Expr;
class OpenCLAnalysis;
class Sema;
class SpaceCasts;
class Stmt;
class VarDecl;

/// Reports what is wrong in a whole declaration at file level.
void checkDeclaration(Sema &S, OpenCLAnalysis &Analysis, Decl *D);

/// Whether only the running program knows the number that stands for a sampler.
bool isComputedSampler(const ASTContext &Context, const Expr &Sampler);

/// Leaves nothing between the initial value of a block variable at file level
/// and a literal.
void simplifyBlocks(VarDecl &Variable);

// The next eleven get every statement and expression of a declaration, the
// outer ones first.

/// Reports a wrong call of a built-in function, and completes a right one with
/// what its arguments are declared as.
void checkCall(Sema &S, OpenCLAnalysis &Analysis, const Decl &Caller,
               Stmt &Part);

/// Leaves nothing between the blocks that \p Part uses and the names or
/// literals that they stand for. Reports others.
void simplifyBlocks(Sema &S, Stmt &Part);

/// Reports a choice between pointers into two address spaces that loses a
/// qualifier of the second one.
void checkPointerChoice(Sema &S, const Stmt &Part);

/// Reports addresses of code, which the GPU doesn't know.
void checkLabelAddress(Sema &S, const Stmt &Part);

/// Reports a value that is a vector of extreme length.
void checkVectorLength(Sema &S, const Stmt &Part);

/// Reports hints of a loop that contradict or repeat each other.
void checkLoopHints(Sema &S, const Stmt &Part);

/// Brings pointers that \p Part subtracts, compares or takes for numbers to
/// where all kinds of memory are numbered alike.
void useGenericAddresses(ASTContext &Context, Stmt &Part);

/// Makes the denormal constants zero that \p Part computes with.
void flushDenormalOperands(const ASTContext &Context, Stmt &Part);

/// Gives the loops directly in \p Part an empty step if they have none, but
/// `continue` leads to it.
void addLoopSteps(const ASTContext &Context, Stmt &Part);

/// Gives each operand of assembly directly in \p Part a single place. Reports
/// constraints without any, and assembly that jumps.
void simplifyConstraints(Sema &S, Stmt &Part);

/// Puts the values of a function's samplers where a call names them, and takes
/// them out of what a block captures. Reports a call that computes one.
void placeSamplerValues(Sema &S, Stmt &Part);

/// How many tokens a program may have once its macros are expanded.
constexpr unsigned MostTokens = 10000000;

/// Sees every token before the parser does. Reports what single tokens tell:
/// "long long", whose size OpenCL keeps for 128-bit integers, and programs that
/// nest too deeply for the compiler's stack. Completes \p Casts, and gives
/// attributes their names (see AttributeNames). To be called before anything is
/// parsed.
void watchTokens(Sema &S, const SpaceCasts &Casts);

} // namespace clang

#endif // KCLC_FRONTEND_CHECKS_H
