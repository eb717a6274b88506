//===- InitialElements.cpp - Limit the number of initialiser elements -----===//
//
// Clang creates an expression for each element of `{[0 ... 999999999] = 1}`,
// and visits each several times.
//
//===----------------------------------------------------------------------===//

#include "FrontEnd/Checks.h"
#include "Support/Recovery.h"
#include "clang/AST/Expr.h"

using namespace clang;

#define RESIZE(PREFIX)                                                         \
  PREFIX##_ZN5clang12InitListExpr11resizeInitsERKNS_10ASTContextEj

extern "C" void RESIZE(__real_)(InitListExpr *, const ASTContext &, unsigned);

extern "C" void RESIZE(__wrap_)(InitListExpr *List, const ASTContext &Context,
                                unsigned Size) {
  if (Size > MaxTokens)
    llvm::sys::Exceptions::refuseProgram("The program is too large");
  RESIZE(__real_)(List, Context, Size);
}
