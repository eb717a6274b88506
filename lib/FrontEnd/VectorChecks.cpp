//===- VectorChecks.cpp - Limit the number of vector elements -------------===//

#include "FrontEnd/Checks.h"
#include "FrontEnd/Diagnostics/Messages.h"
#include "clang/AST/Expr.h"

using namespace clang;

void clang::checkVectorLength(Sema &S, const Stmt &Part) {
  // Vectors are scalarised: each element needs a register and instructions.
  constexpr unsigned MaxElements = 1024;
  const auto *Value = dyn_cast<Expr>(&Part);
  const auto *Vector =
      Value ? dyn_cast<VectorType>(Value->getType().getCanonicalType())
            : nullptr;
  if (Vector && Vector->getNumElements() > MaxElements)
    // Fatal, so that only the first use is reported.
    S.Diag(Value->getExprLoc(),
           S.Diags.getCustomDiagID(DiagnosticsEngine::Fatal,
                                   "a vector has at most %0 elements"))
        << MaxElements;
}
