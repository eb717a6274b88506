//===- NextToken.h - What the source text holds behind a token --*- C++ -*-===//
//
// For decisions about a token that the parser has not seen yet.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_NEXTTOKEN_H
#define KCLC_FRONTEND_NEXTTOKEN_H

#include "clang/Lex/Preprocessor.h"

namespace clang {

/// The token behind the one at \p Place, before macros are expanded. Behind the
/// last token of a macro stands what follows the macro's name, not the line
/// that follows its definition.
inline llvm::Optional<Token> findNextToken(SourceLocation Place,
                                           const Preprocessor &PP) {
  const SourceManager &Sources = PP.getSourceManager();
  while (Place.isMacroID()) {
    const unsigned Length = Lexer::MeasureTokenLength(
        Sources.getSpellingLoc(Place), Sources, PP.getLangOpts());
    if (!Sources.isAtEndOfImmediateMacroExpansion(
            Place.getLocWithOffset(Length), &Place))
      break;
  }
  return Lexer::findNextToken(Sources.getSpellingLoc(Place), Sources,
                              PP.getLangOpts());
}

} // namespace clang

#endif // KCLC_FRONTEND_NEXTTOKEN_H
