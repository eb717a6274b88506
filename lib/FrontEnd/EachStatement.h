//===- EachStatement.h - A walk over all that a declaration does *- C++ -*-===//
//
// Clang's own visitors also ask every type, name and attribute for statements,
// which takes longer than the checks that need the walk.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_EACHSTATEMENT_H
#define KCLC_FRONTEND_EACHSTATEMENT_H

#include "clang/AST/Decl.h"
#include "clang/AST/Expr.h"
#include <algorithm>

namespace clang {

/// Calls \p See for every statement and expression of a function's body, or of
/// a variable's initial value: in the order of the source text, and outer ones
/// first. It may change the operands of what it gets. The bounds of arrays are
/// left out: they are constants, so that no call in them is ever made. So is
/// what Clang has reported and could make no sense of, whose parts may lack a
/// type.
template <typename Function> void forEachStatement(Decl &D, Function See) {
  SmallVector<Stmt *, 64> Pending;
  if (auto *F = dyn_cast<FunctionDecl>(&D))
    Pending.push_back(F->doesThisDeclarationHaveABody() ? F->getBody()
                                                        : nullptr);
  else if (auto *V = dyn_cast<VarDecl>(&D))
    Pending.push_back(V->getInit());
  while (!Pending.empty()) {
    Stmt *Next = Pending.pop_back_val();
    if (!Next || isa<RecoveryExpr>(Next))
      continue;
    See(*Next);
    const size_t First = Pending.size();
    if (auto *Block = dyn_cast<BlockExpr>(Next))
      Pending.push_back(Block->getBody());
    else
      for (Stmt *Child : Next->children())
        Pending.push_back(Child);
    std::reverse(Pending.begin() + First, Pending.end());
  }
}

} // namespace clang

#endif // KCLC_FRONTEND_EACHSTATEMENT_H
