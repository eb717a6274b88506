//===- Wording.h - This language's words for what Clang finds -------------===//

#ifndef KCLC_FRONTEND_DIAGNOSTICS_WORDING_H
#define KCLC_FRONTEND_DIAGNOSTICS_WORDING_H

#include "clang/Basic/Diagnostic.h"

namespace clang {

/// How a message shows the argument of this number.
std::string getArgumentText(const Diagnostic &Info, unsigned Argument);

/// A text in place of Clang's own, with the same arguments; null to keep
/// Clang's.
const char *getOwnWording(const Diagnostic &Info);

/// The whole message where it quotes more of the program than Clang's arguments
/// tell; empty elsewhere.
std::string quoteProgram(const Diagnostic &Info);

/// Whether a warning of Clang's is an error in this language.
bool isError(const Diagnostic &Info);

/// Messages of Clang's that are none in this language. It goes on as if the
/// words that they complain of were not there, or as if they were right.
enum class Suppression : uint8_t { None, Warning, Whole };
Suppression getPardon(const Diagnostic &Info);

} // namespace clang

#endif // KCLC_FRONTEND_DIAGNOSTICS_WORDING_H
