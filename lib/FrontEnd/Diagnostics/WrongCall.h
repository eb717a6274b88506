//===- WrongCall.h - A call that no built-in function takes ---------------===//
//
// Clang says that none fits, and explains each of them in a note. One sentence
// says it all: what is wrong for the function that fits best.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_DIAGNOSTICS_WRONGCALL_H
#define KCLC_FRONTEND_DIAGNOSTICS_WRONGCALL_H

#include "clang/AST/Type.h"
#include "clang/Basic/Diagnostic.h"

namespace clang {

class WrongCall {
  std::string Name;
  llvm::Optional<unsigned> NumArguments; ///< None if Clang does not say.
  /// The first argument that no function takes, from 1; 0 if there is none.
  unsigned Position = 0;
  /// Of that argument; null if it only points to other memory.
  QualType Type;

public:
  /// \p Error is Clang's message about the call.
  explicit WrongCall(const Diagnostic &Error);

  /// Learns from the note about one of the functions.
  void learn(const Diagnostic &Note);

  /// What the call gets wrong, if there are words for it; else empty.
  std::string getError() const;
  /// Which argument does not fit, or how many there have to be; or empty.
  std::string getNote() const;

private:
  std::string getImageError() const;
  std::string getCountError() const;
};

} // namespace clang

#endif // KCLC_FRONTEND_DIAGNOSTICS_WRONGCALL_H
