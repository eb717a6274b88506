//===- WrongCall.h - Explain calls that no function matches -----*- C++ -*-===//
//
// For a call that matches no overload of a built-in function, Clang describes
// the candidates in notes. This replaces them with a single sentence.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_DIAGNOSTICS_WRONGCALL_H
#define KCLC_FRONTEND_DIAGNOSTICS_WRONGCALL_H

#include "clang/AST/Type.h"
#include "clang/Basic/Diagnostic.h"

namespace clang {

class WrongCall {
  std::string Name;
  llvm::Optional<unsigned> NumArguments; ///< None if no note contains it.
  /// The first argument that no function accepts, from 1; 0 if Clang reports
  /// none.
  unsigned Position = 0;
  /// The type of that argument; null if only its address space is wrong.
  QualType Type;

public:
  /// \p Error is Clang's diagnostic for the call.
  explicit WrongCall(const Diagnostic &Error);

  /// Evaluates Clang's note about one of the candidates.
  void addNote(const Diagnostic &Note);

  /// Returns an error for specific mistakes in calls of image functions; empty
  /// for all others.
  std::string getError() const;
  /// Returns which argument is wrong, or how many are expected; empty if
  /// unknown.
  std::string getNote() const;

private:
  std::string getImageError() const;
  std::string getCountError() const;
};

} // namespace clang

#endif // KCLC_FRONTEND_DIAGNOSTICS_WRONGCALL_H
