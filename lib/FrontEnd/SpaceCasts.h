//===- SpaceCasts.h - Casts between address spaces ------------------------===//
//
// A program may cast a pointer to whatever address space it names. Clang wants
// the spaces to overlap, and drops the whole expression otherwise. Such a cast
// is right in two steps, so the program is parsed once more, with the step
// between them in front of the cast's operand:
//
//   (local int *)p   becomes   (local int *)(generic void *)p
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_SPACECASTS_H
#define KCLC_FRONTEND_SPACECASTS_H

#include "clang/Basic/SourceLocation.h"
#include "llvm/ADT/DenseMap.h"

namespace clang {

class Diagnostic;
class Preprocessor;
class Token;

class SpaceCasts {
  enum class Step : uint8_t { GenericPointer, Number };
  /// By the first token of the operand: equal sources have equal locations.
  llvm::DenseMap<SourceLocation, Step> Casts;

public:
  unsigned getCount() const { return Casts.size(); }

  /// Learns from a message of Clang's that refuses such a cast.
  void learn(const Diagnostic &Info);

  /// Puts the step in front of \p T if it starts the operand of such a cast.
  void complete(Preprocessor &PP, Token &T) const {
    if (!Casts.empty())
      completeOne(PP, T);
  }

private:
  void completeOne(Preprocessor &PP, Token &T) const;
};

} // namespace clang

#endif // KCLC_FRONTEND_SPACECASTS_H
