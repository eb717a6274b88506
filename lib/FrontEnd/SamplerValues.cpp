//===- SamplerValues.cpp - Replace local samplers with their values -------===//
//
// Clang replaces samplers at program scope with their initial values, but not
// those of functions. Its code generator crashes if a block captures a `const`
// one. So local samplers are replaced, too:
//
//   sampler_t s = 16;
//   read_imagef(i, s, c);   becomes   read_imagef(i, 16, c);
//
//===----------------------------------------------------------------------===//

#include "FrontEnd/Checks.h"
#include "FrontEnd/Diagnostics/Messages.h"
#include "clang/AST/ASTContext.h"
#include "clang/AST/Expr.h"

using namespace clang;

static bool isLocalSampler(const VarDecl *Variable) {
  return Variable->getType()->isSamplerT() && !isa<ParmVarDecl>(Variable) &&
         Variable->getInit();
}

static const VarDecl *getLocalSampler(const Expr *Argument) {
  const auto *Name = dyn_cast<DeclRefExpr>(Argument->IgnoreParenImpCasts());
  const auto *Variable = Name ? dyn_cast<VarDecl>(Name->getDecl()) : nullptr;
  return Variable && isLocalSampler(Variable) ? Variable : nullptr;
}

static Expr *loadParameter(ASTContext &Context, DeclRefExpr &Name) {
  return ImplicitCastExpr::Create(Context, Context.OCLSamplerTy,
                                  CK_LValueToRValue, &Name, nullptr, VK_PRValue,
                                  FPOptionsOverride());
}

/// Makes the initial value of \p Sampler an integer or a parameter: replaces a
/// sampler with its own initial value, which has been simplified before.
static void simplifyInitialValue(ASTContext &Context, VarDecl &Sampler) {
  auto *Source = dyn_cast<DeclRefExpr>(Sampler.getInit()->IgnoreParens());
  if (!Source)
    return;
  const auto *Variable = dyn_cast<VarDecl>(Source->getDecl());
  const Expr *InitialValue = Variable ? Variable->getAnyInitializer() : nullptr;
  Sampler.setInit(InitialValue ? const_cast<Expr *>(InitialValue)
                               : loadParameter(Context, *Source));
}

/// Returns the parameter that initialises \p Sampler, or null.
static ParmVarDecl *getParameter(const VarDecl &Sampler) {
  const auto *Source =
      dyn_cast<DeclRefExpr>(Sampler.getInit()->IgnoreParenImpCasts());
  return Source
             ? dyn_cast<ParmVarDecl>(const_cast<ValueDecl *>(Source->getDecl()))
             : nullptr;
}

bool clang::isComputedSampler(const ASTContext &Context, const Expr &Sampler) {
  // Clang's code generator evaluates the number: it doesn't have to be an
  // integer constant expression, but can't be an address.
  const Expr &Number = *Sampler.IgnoreParenImpCasts();
  Expr::EvalResult Value;
  return !Number.getType()->isSamplerT() &&
         !Number.isIntegerConstantExpr(Context) &&
         !Number.EvaluateAsInt(Value, Context);
}

static bool contains(const Stmt *Parent, const Stmt &Part) {
  return Parent == &Part ||
         (Parent && llvm::any_of(Parent->children(), [&](const Stmt *Child) {
            return contains(Child, Part);
          }));
}

static void replaceArguments(Sema &S, CallExpr &Call) {
  ASTContext &Context = S.Context;
  for (Expr *&Argument :
       llvm::make_range(Call.getArgs(), Call.getArgs() + Call.getNumArgs())) {
    const VarDecl *Sampler = getLocalSampler(Argument);
    if (!Sampler) {
      if (Argument->getType()->isSamplerT() &&
          isComputedSampler(Context, *Argument))
        error(S, Argument->getExprLoc(),
              "the sampler is neither constant nor an argument of the kernel")
            << Argument->getSourceRange();
      continue;
    }
    // A sampler may be used in its own initial value, which would then contain
    // itself.
    if (contains(Sampler->getInit(), Call))
      continue;
    const auto *Name = cast<DeclRefExpr>(Argument->IgnoreParenImpCasts());
    ParmVarDecl *Parameter = getParameter(*Sampler);
    // A block reads the copy that it has captured.
    Argument = Parameter && Name->refersToEnclosingVariableOrCapture()
                   ? loadParameter(
                         Context,
                         *DeclRefExpr::Create(Context, NestedNameSpecifierLoc(),
                                              SourceLocation(), Parameter, true,
                                              Name->getLocation(),
                                              Parameter->getType(), VK_LValue))
                   : const_cast<Expr *>(Sampler->getInit());
  }
}

/// Makes \p Block capture parameters instead of the samplers that they
/// initialise. Other local samplers aren't captured.
static void replaceCaptures(ASTContext &Context, BlockDecl &Block) {
  SmallVector<BlockDecl::Capture, 8> Captures;
  for (const BlockDecl::Capture &C : Block.captures()) {
    VarDecl *Variable = C.getVariable();
    if (isLocalSampler(Variable))
      Variable = getParameter(*Variable);
    if (Variable && llvm::none_of(Captures, [&](const auto &Known) {
          return Known.getVariable() == Variable;
        }))
      Captures.push_back(
          {Variable, C.isByRef(), C.isNested(), C.getCopyExpr()});
  }
  Block.setCaptures(Context, Captures, Block.capturesCXXThis());
}

void clang::replaceLocalSamplers(Sema &S, Stmt &Part) {
  ASTContext &Context = S.Context;
  if (auto *Call = dyn_cast<CallExpr>(&Part))
    replaceArguments(S, *Call);
  else if (auto *Block = dyn_cast<BlockExpr>(&Part))
    replaceCaptures(Context, *Block->getBlockDecl());
  else if (auto *Declarations = dyn_cast<DeclStmt>(&Part))
    for (Decl *D : Declarations->decls())
      if (auto *V = dyn_cast<VarDecl>(D); V && isLocalSampler(V))
        simplifyInitialValue(Context, *V);
}
