//===- SpaceCasts.h - Allow casts between disjoint address spaces ---------===//
//
// Clang reports an error for casts between address spaces that don't overlap,
// and drops the expression. SpaceCasts collects these errors. The program is
// then parsed again, with an intermediate cast before each operand, to the
// generic address space or to an integer:
//
//   (local int *)p   becomes   (local int *)(generic void *)p
//
// `(float *)p` names no address space, and casts to the default one. If that
// doesn't overlap with the one of p, this is hardly ever intended, and gets a
// warning.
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

/// The casts of a program between address spaces that don't overlap.
class SpaceCasts {
  friend class SpaceCastInserter;
  struct Spaces {
    LangAS From, To;
  };
  /// By the location of the operand's first token, which doesn't change when
  /// the source is parsed again.
  llvm::DenseMap<SourceLocation, Spaces> Casts;

public:
  unsigned getCount() const { return Casts.size(); }

  /// Adds the cast if \p Info is Clang's error for one.
  void record(const Diagnostic &Info);
};

/// Inserts the intermediate casts before the parser gets the tokens.
class SpaceCastInserter {
  Preprocessor &PP;
  const SpaceCasts &Recorded;
  /// For each open parenthesis, whether it contains an address space.
  llvm::SmallVector<bool, 32> NamesSpace = {false};
  /// Whether the parentheses that were closed last contain an address space.
  bool HasNamedSpace = false;

public:
  SpaceCastInserter(Preprocessor &PP, const SpaceCasts &Recorded)
      : PP(PP), Recorded(Recorded) {}

  /// Inserts a cast before \p T if it is the first token of a recorded operand.
  void insertBefore(Token &T) {
    if (Recorded.getCount())
      insertCast(T);
  }

private:
  void insertCast(Token &T);
  void trackParentheses(const Token &T);
};

} // namespace clang

#endif // KCLC_FRONTEND_SPACECASTS_H
