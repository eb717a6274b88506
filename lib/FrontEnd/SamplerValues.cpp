//===- SamplerValues.cpp - What a function's samplers stand for -----------===//
//
// Clang puts the value of a program's sampler where it is used, but not that of
// a function. It then takes the address of a sampler for its value where
// another one is set from it, and fails to write down what a block captures.
//
//===----------------------------------------------------------------------===//

#include "FrontEnd/Checks.h"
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

/// Each sampler's setting is a number or a parameter, once those in front of it
/// have theirs.
static void completeSetting(ASTContext &Context, VarDecl &Sampler) {
  auto *Source = dyn_cast<DeclRefExpr>(Sampler.getInit()->IgnoreParens());
  if (!Source)
    return;
  const auto *Variable = dyn_cast<VarDecl>(Source->getDecl());
  const Expr *Setting = Variable ? Variable->getAnyInitializer() : nullptr;
  Sampler.setInit(
      Setting ? const_cast<Expr *>(Setting)
              : ImplicitCastExpr::Create(Context, Context.OCLSamplerTy,
                                         CK_LValueToRValue, Source, nullptr,
                                         VK_PRValue, FPOptionsOverride()));
}

static void replaceSamplers(CallExpr &Call) {
  for (Expr *&Argument :
       llvm::make_range(Call.getArgs(), Call.getArgs() + Call.getNumArgs()))
    if (const VarDecl *Sampler = getLocalSampler(Argument))
      Argument = const_cast<Expr *>(Sampler->getInit());
}

static void removeCaptures(ASTContext &Context, BlockDecl &Block) {
  SmallVector<BlockDecl::Capture, 8> Kept;
  for (const BlockDecl::Capture &C : Block.captures())
    if (!isLocalSampler(C.getVariable()))
      Kept.push_back(C);
  if (Kept.size() != Block.getNumCaptures())
    Block.setCaptures(Context, Kept, Block.capturesCXXThis());
}

void clang::placeSamplerValues(ASTContext &Context, Stmt &Part) {
  if (auto *Call = dyn_cast<CallExpr>(&Part))
    replaceSamplers(*Call);
  else if (auto *Block = dyn_cast<BlockExpr>(&Part))
    removeCaptures(Context, *Block->getBlockDecl());
  else if (auto *Declarations = dyn_cast<DeclStmt>(&Part))
    for (Decl *D : Declarations->decls())
      if (auto *V = dyn_cast<VarDecl>(D); V && isLocalSampler(V))
        completeSetting(Context, *V);
}
