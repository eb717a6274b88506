//===- MacroArguments.cpp - Macros that grow as arguments of each other ---===//
//
// `#define TWICE(X) X X` within itself 40 times has more tokens than any
// machine has memory for, and Clang makes them all before the parser gets the
// first one.
//
//===----------------------------------------------------------------------===//

#include "FrontEnd/Checks.h"
#include "Support/Recovery.h"
#include "clang/Lex/MacroArgs.h"

using namespace clang;

#define EXPAND_ARGUMENT(PREFIX)                                                \
  PREFIX##_ZN5clang9MacroArgs17getPreExpArgumentEjRNS_12PreprocessorE

// They return references, which C calls pointers.
using TokenList = std::vector<Token>;
extern "C" const TokenList *EXPAND_ARGUMENT(__real_)(MacroArgs *, unsigned,
                                                     Preprocessor &);

extern "C" const TokenList *EXPAND_ARGUMENT(__wrap_)(MacroArgs *Arguments,
                                                     unsigned Number,
                                                     Preprocessor &PP) {
  const TokenList *Tokens = EXPAND_ARGUMENT(__real_)(Arguments, Number, PP);
  if (Tokens->size() > MaxTokens) {
    // Nobody owns the arguments of a macro that is being expanded.
    TokenList().swap(const_cast<TokenList &>(*Tokens));
    llvm::sys::Exceptions::refuseProgram("The program is too large");
  }
  return Tokens;
}
