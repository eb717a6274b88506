//===- BlockCaptures.cpp - What blocks need not take along ----------------===//
//
// Clang puts the value of a program's sampler where it is used, but lets blocks
// capture that of a function, and then fails to write the value down.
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

void clang::removeSamplerCaptures(ASTContext &Context, Stmt &Part) {
  if (auto *Call = dyn_cast<CallExpr>(&Part))
    replaceSamplers(*Call);
  else if (auto *Block = dyn_cast<BlockExpr>(&Part))
    removeCaptures(Context, *Block->getBlockDecl());
}
