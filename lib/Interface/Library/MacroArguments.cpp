//===- MacroArguments.cpp - Limit the expansion of macro arguments --------===//
//
// `#define TWICE(X) X X`, nested 40 times, expands to more tokens than fit into
// memory, and Clang expands an argument completely before the parser sees a
// token.
//
//===----------------------------------------------------------------------===//

#include "FrontEnd/Checks.h"
#include "Support/Recovery.h"
#include "clang/Lex/MacroArgs.h"

using namespace clang;

#define EXPAND_ARGUMENT(PREFIX)                                                \
  PREFIX##_ZN5clang9MacroArgs17getPreExpArgumentEjRNS_12PreprocessorE

// References are returned like pointers.
using TokenList = std::vector<Token>;
extern "C" const TokenList *EXPAND_ARGUMENT(__real_)(MacroArgs *, unsigned,
                                                     Preprocessor &);

extern "C" const TokenList *EXPAND_ARGUMENT(__wrap_)(MacroArgs *Arguments,
                                                     unsigned Number,
                                                     Preprocessor &PP) {
  const TokenList *Tokens = EXPAND_ARGUMENT(__real_)(Arguments, Number, PP);
  if (Tokens->size() > MaxTokens) {
    // The jump doesn't free the arguments of a macro that is being expanded.
    TokenList().swap(const_cast<TokenList &>(*Tokens));
    llvm::sys::Exceptions::refuseProgram("The program is too large");
  }
  return Tokens;
}
