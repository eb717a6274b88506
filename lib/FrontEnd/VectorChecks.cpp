//===- VectorChecks.cpp - Vectors that are too long -----------------------===//

#include "FrontEnd/Checks.h"
#include "FrontEnd/Diagnostics/Messages.h"
#include "clang/AST/Expr.h"

using namespace clang;

void clang::checkVectorLength(Sema &S, const Stmt &Part) {
  // Each element has a register and instructions of its own.
  constexpr unsigned MostElements = 1024;
  const auto *Value = dyn_cast<Expr>(&Part);
  const auto *Vector =
      Value ? dyn_cast<VectorType>(Value->getType().getCanonicalType())
            : nullptr;
  if (Vector && Vector->getNumElements() > MostElements)
    // Without a word about each other use.
    S.Diag(Value->getExprLoc(),
           S.Diags.getCustomDiagID(DiagnosticsEngine::Fatal,
                                   "a vector has at most %0 elements"))
        << MostElements;
}
