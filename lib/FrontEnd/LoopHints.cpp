//===- LoopHints.cpp - Report conflicting unroll attributes ---------------===//
//
// Clang reports repeated or contradicting pragmas, but not such attributes.
//
//===----------------------------------------------------------------------===//

#include "FrontEnd/Checks.h"
#include "clang/AST/Attr.h"
#include "clang/AST/Stmt.h"
#include "clang/Sema/Sema.h"
#include "clang/Sema/SemaDiagnostic.h"

using namespace clang;

/// Returns the name of a hint in diagnostics. \p Copies is 0 for any number of
/// copies of the loop body.
static std::string getHintName(unsigned Copies) {
  switch (Copies) {
  case 0:
    return "unroll(enable)";
  case 1:
    return "unroll(disable)";
  default:
    return "unroll_count(" + std::to_string(Copies) + ")";
  }
}

void clang::checkLoopHints(Sema &S, const Stmt &Part) {
  const auto *Loop = dyn_cast<AttributedStmt>(&Part);
  if (!Loop)
    return;
  const OpenCLUnrollHintAttr *First = nullptr;
  for (const Attr *A : Loop->getAttrs()) {
    const auto *Hint = dyn_cast<OpenCLUnrollHintAttr>(A);
    if (!Hint)
      continue;
    if (!First) {
      First = Hint;
      continue;
    }
    const unsigned Before = First->getUnrollHint(),
                   After = Hint->getUnrollHint();
    const bool IsDuplicate = (Before > 1) == (After > 1);
    // A hint without a number agrees with any.
    if (IsDuplicate || Before == 1 || After == 1)
      S.Diag(Hint->getLocation(), diag::err_pragma_loop_compatibility)
          << IsDuplicate << getHintName(Before) << getHintName(After);
  }
}
