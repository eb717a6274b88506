//===- LoopSteps.cpp - Add increments to loops with a continue ------------===//
//
//   for (;;) {
//     if (!lock())
//       continue;
//     unlock();
//     break;
//   }
//
// Without an increment, Clang makes `continue` branch to the header of the
// loop. The IR then doesn't show whether the call of unlock is in the loop or
// after it. With an empty increment, which is emitted after the whole body, the
// order of the blocks does.
//
//===----------------------------------------------------------------------===//

#include "FrontEnd/Checks.h"
#include "clang/AST/ASTContext.h"
#include "clang/AST/Expr.h"
#include "clang/AST/Stmt.h"

using namespace clang;

static Expr *createEmptyIncrement(const ASTContext &C, SourceLocation Loc) {
  Expr *Zero = IntegerLiteral::Create(C, llvm::APInt(32, 0), C.IntTy, Loc);
  return CStyleCastExpr::Create(
      C, C.VoidTy, VK_PRValue, CK_ToVoid, Zero, nullptr, FPOptionsOverride(),
      C.getTrivialTypeSourceInfo(C.VoidTy, Loc), Loc, Loc);
}

/// Whether \p Part contains a `continue` of the loop around it.
static bool mayContinue(const Stmt *Part) {
  if (!Part || isa<Expr, ForStmt, WhileStmt, DoStmt>(Part))
    return false;
  return isa<ContinueStmt>(Part) || llvm::any_of(Part->children(), mayContinue);
}

void clang::addLoopSteps(const ASTContext &C, Stmt &Part) {
  for (Stmt *&Child : Part.children()) {
    if (auto *For = dyn_cast_or_null<ForStmt>(Child)) {
      if (!For->getInc() && mayContinue(For->getBody()))
        For->setInc(createEmptyIncrement(C, For->getForLoc()));
    } else if (auto *While = dyn_cast_or_null<WhileStmt>(Child);
               While && mayContinue(While->getBody())) {
      const SourceLocation Loc = While->getWhileLoc();
      Child = new (C) ForStmt(
          C, nullptr, While->getCond(), nullptr, createEmptyIncrement(C, Loc),
          While->getBody(), Loc, While->getLParenLoc(), While->getRParenLoc());
    }
  }
}
