//===- LoopSteps.cpp - Where the body of a loop ends ----------------------===//
//
//   for (;;) {
//     if (!lock())
//       continue;
//     unlock();
//     break;
//   }
//
// Clang lets `continue` lead to the start of such a loop, so that nothing shows
// whether the other calls stand in it or behind it. With a step, which comes
// after the whole body, the order of the blocks does.
//
//===----------------------------------------------------------------------===//

#include "FrontEnd/Checks.h"
#include "clang/AST/ASTContext.h"
#include "clang/AST/Expr.h"
#include "clang/AST/Stmt.h"

using namespace clang;

static Expr *createEmptyStep(const ASTContext &C, SourceLocation Place) {
  Expr *Zero = IntegerLiteral::Create(C, llvm::APInt(32, 0), C.IntTy, Place);
  return CStyleCastExpr::Create(
      C, C.VoidTy, VK_PRValue, CK_ToVoid, Zero, nullptr, FPOptionsOverride(),
      C.getTrivialTypeSourceInfo(C.VoidTy, Place), Place, Place);
}

/// Whether \p Part has a `continue` for the loop around it.
static bool mayContinue(const Stmt *Part) {
  if (!Part || isa<Expr, ForStmt, WhileStmt, DoStmt>(Part))
    return false;
  return isa<ContinueStmt>(Part) || llvm::any_of(Part->children(), mayContinue);
}

void clang::addLoopSteps(const ASTContext &C, Stmt &Part) {
  for (Stmt *&Child : Part.children()) {
    if (auto *For = dyn_cast_or_null<ForStmt>(Child)) {
      if (!For->getInc() && mayContinue(For->getBody()))
        For->setInc(createEmptyStep(C, For->getForLoc()));
    } else if (auto *While = dyn_cast_or_null<WhileStmt>(Child);
               While && mayContinue(While->getBody())) {
      const SourceLocation Place = While->getWhileLoc();
      Child =
          new (C) ForStmt(C, nullptr, While->getCond(), nullptr,
                          createEmptyStep(C, Place), While->getBody(), Place,
                          While->getLParenLoc(), While->getRParenLoc());
    }
  }
}
