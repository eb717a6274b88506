//===- NextToken.h - Look ahead in the source text --------------*- C++ -*-===//
//
// For decisions about a token before the parser gets it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_NEXTTOKEN_H
#define KCLC_FRONTEND_NEXTTOKEN_H

#include "clang/Lex/Preprocessor.h"

namespace clang {

/// Returns the token after the one at \p Loc, without expanding macros. After
/// the last token of a macro's body, that is the one after the macro's use, not
/// the one after its definition.
inline llvm::Optional<Token> findNextToken(SourceLocation Loc,
                                           const Preprocessor &PP) {
  const SourceManager &Sources = PP.getSourceManager();
  while (Loc.isMacroID()) {
    const unsigned Length = Lexer::MeasureTokenLength(
        Sources.getSpellingLoc(Loc), Sources, PP.getLangOpts());
    if (!Sources.isAtEndOfImmediateMacroExpansion(Loc.getLocWithOffset(Length),
                                                  &Loc))
      break;
  }
  return Lexer::findNextToken(Sources.getSpellingLoc(Loc), Sources,
                              PP.getLangOpts());
}

} // namespace clang

#endif // KCLC_FRONTEND_NEXTTOKEN_H
