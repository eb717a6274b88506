//===- SamplerValues.cpp - What a function's samplers stand for -----------===//
//
// Clang puts the value of a program's sampler where it is used, but not that of
// a function. It then takes the address of a sampler for its value where
// another one is set from it, and fails to write down what a block captures.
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

static Expr *readParameter(ASTContext &Context, DeclRefExpr &Name) {
  return ImplicitCastExpr::Create(Context, Context.OCLSamplerTy,
                                  CK_LValueToRValue, &Name, nullptr, VK_PRValue,
                                  FPOptionsOverride());
}

/// Each sampler's setting is a number or a parameter, once those in front of it
/// have theirs.
static void completeSetting(ASTContext &Context, VarDecl &Sampler) {
  auto *Source = dyn_cast<DeclRefExpr>(Sampler.getInit()->IgnoreParens());
  if (!Source)
    return;
  const auto *Variable = dyn_cast<VarDecl>(Source->getDecl());
  const Expr *Setting = Variable ? Variable->getAnyInitializer() : nullptr;
  Sampler.setInit(Setting ? const_cast<Expr *>(Setting)
                          : readParameter(Context, *Source));
}

/// The parameter that \p Sampler is set from, or null.
static ParmVarDecl *getParameter(const VarDecl &Sampler) {
  const auto *Source =
      dyn_cast<DeclRefExpr>(Sampler.getInit()->IgnoreParenImpCasts());
  return Source
             ? dyn_cast<ParmVarDecl>(const_cast<ValueDecl *>(Source->getDecl()))
             : nullptr;
}

bool clang::isComputedSampler(const ASTContext &Context, const Expr &Sampler) {
  const Expr &Number = *Sampler.IgnoreParenImpCasts();
  return !Number.getType()->isSamplerT() &&
         !Number.isIntegerConstantExpr(Context);
}

static bool contains(const Stmt *Whole, const Stmt &Part) {
  return Whole == &Part ||
         (Whole && llvm::any_of(Whole->children(), [&](const Stmt *Child) {
            return contains(Child, Part);
          }));
}

static void replaceSamplers(Sema &S, CallExpr &Call) {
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
    // A sampler may be named in its own initial value, which would then contain
    // itself.
    if (contains(Sampler->getInit(), Call))
      continue;
    const auto *Name = cast<DeclRefExpr>(Argument->IgnoreParenImpCasts());
    ParmVarDecl *Parameter = getParameter(*Sampler);
    // A block reads its own copy.
    Argument = Parameter && Name->refersToEnclosingVariableOrCapture()
                   ? readParameter(
                         Context,
                         *DeclRefExpr::Create(Context, NestedNameSpecifierLoc(),
                                              SourceLocation(), Parameter, true,
                                              Name->getLocation(),
                                              Parameter->getType(), VK_LValue))
                   : const_cast<Expr *>(Sampler->getInit());
  }
}

/// Blocks capture parameters in place of the samplers that are set from them.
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

void clang::placeSamplerValues(Sema &S, Stmt &Part) {
  ASTContext &Context = S.Context;
  if (auto *Call = dyn_cast<CallExpr>(&Part))
    replaceSamplers(S, *Call);
  else if (auto *Block = dyn_cast<BlockExpr>(&Part))
    replaceCaptures(Context, *Block->getBlockDecl());
  else if (auto *Declarations = dyn_cast<DeclStmt>(&Part))
    for (Decl *D : Declarations->decls())
      if (auto *V = dyn_cast<VarDecl>(D); V && isLocalSampler(V))
        completeSetting(Context, *V);
}
