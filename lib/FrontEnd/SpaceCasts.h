//===- SpaceCasts.h - Casts between address spaces ------------------------===//
//
// A program may cast a pointer to whatever address space it names. Clang wants
// the spaces to overlap, and drops the whole expression otherwise. Such a cast
// is right in two steps, so the program is parsed once more, with the step
// between them in front of the cast's operand:
//
//   (local int *)p   becomes   (local int *)(generic void *)p
//
// `(float *)p` names no address space, so that the pointer leads elsewhere than
// p, which hardly anybody means. This gets a warning.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_SPACECASTS_H
#define KCLC_FRONTEND_SPACECASTS_H

#include "clang/Basic/AddressSpaces.h"
#include "clang/Basic/SourceLocation.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallVector.h"

namespace clang {

class Diagnostic;
class Preprocessor;
class Token;

/// What is known of the casts of a program.
class SpaceCasts {
  friend class SpaceCastSteps;
  struct Spaces {
    LangAS From, To;
  };
  /// By the first token of the operand: equal sources have equal locations.
  llvm::DenseMap<SourceLocation, Spaces> Casts;

public:
  unsigned getCount() const { return Casts.size(); }

  /// Learns from a message of Clang's that refuses such a cast.
  void learn(const Diagnostic &Info);
};

/// Puts the steps into the program while it is parsed.
class SpaceCastSteps {
  Preprocessor &PP;
  const SpaceCasts &Known;
  /// For each open bracket, whether an address space has been named in it.
  llvm::SmallVector<bool, 32> NamesSpace = {false};
  /// The same for the last bracket that was closed.
  bool HasNamedSpace = false;

public:
  SpaceCastSteps(Preprocessor &PP, const SpaceCasts &Known)
      : PP(PP), Known(Known) {}

  /// Puts the step in front of \p T if it starts the operand of such a cast.
  void complete(Token &T) {
    if (Known.getCount())
      completeOne(T);
  }

private:
  void completeOne(Token &T);
  void watchBrackets(const Token &T);
};

} // namespace clang

#endif // KCLC_FRONTEND_SPACECASTS_H
