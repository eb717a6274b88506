//===- BlockCaptures.cpp - What blocks need not take along ----------------===//
//
// Clang puts the value of a program's sampler where it is used, but lets blocks
// capture that of a function, and then fails to write the value down.
//
//===----------------------------------------------------------------------===//

#include "FrontEnd/Checks.h"
#include "clang/AST/RecursiveASTVisitor.h"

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

namespace {
class CaptureRemover : public RecursiveASTVisitor<CaptureRemover> {
  ASTContext &Context;

public:
  explicit CaptureRemover(ASTContext &Context) : Context(Context) {}

  bool VisitCallExpr(CallExpr *Call) {
    for (Expr *&Argument : llvm::make_range(
             Call->getArgs(), Call->getArgs() + Call->getNumArgs()))
      if (const VarDecl *Sampler = getLocalSampler(Argument))
        Argument = const_cast<Expr *>(Sampler->getInit());
    return true;
  }

  bool VisitBlockDecl(BlockDecl *Block) {
    SmallVector<BlockDecl::Capture, 8> Kept;
    for (const BlockDecl::Capture &C : Block->captures())
      if (!isLocalSampler(C.getVariable()))
        Kept.push_back(C);
    if (Kept.size() != Block->getNumCaptures())
      Block->setCaptures(Context, Kept, Block->capturesCXXThis());
    return true;
  }
};
} // namespace

void clang::removeSamplerCaptures(ASTContext &Context, Decl *D) {
  CaptureRemover(Context).TraverseDecl(D);
}
