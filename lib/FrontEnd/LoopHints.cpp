//===- LoopHints.cpp - Hints that don't go together -----------------------===//
//
// Clang compares those of pragmas, but not those of attributes.
//
//===----------------------------------------------------------------------===//

#include "FrontEnd/Checks.h"
#include "clang/AST/Attr.h"
#include "clang/AST/Stmt.h"
#include "clang/Sema/Sema.h"
#include "clang/Sema/SemaDiagnostic.h"

using namespace clang;

/// How often to copy a loop's body; 0 leaves the number open.
static std::string getText(unsigned Copies) {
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
    // An open number agrees with any.
    if (IsDuplicate || Before == 1 || After == 1)
      S.Diag(Hint->getLocation(), diag::err_pragma_loop_compatibility)
          << IsDuplicate << getText(Before) << getText(After);
  }
}
