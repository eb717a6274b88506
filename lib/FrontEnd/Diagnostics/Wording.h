//===- Wording.h - Reword or suppress Clang's diagnostics -------*- C++ -*-===//

#ifndef KCLC_FRONTEND_DIAGNOSTICS_WORDING_H
#define KCLC_FRONTEND_DIAGNOSTICS_WORDING_H

#include "clang/Basic/Diagnostic.h"

namespace clang {

/// Returns an argument of \p Info as text, without quotes.
std::string getArgumentText(const Diagnostic &Info, unsigned Argument);

/// Whether \p Name is a keyword such as read_only.
bool isAccessQualifier(StringRef Name);

/// Returns the format string that replaces Clang's, with the same arguments, or
/// null to keep Clang's.
const char *getReplacementText(const Diagnostic &Info);

/// Returns the text of a diagnostic that quotes more of the source than Clang's
/// arguments contain; empty for all others.
std::string quoteProgram(const Diagnostic &Info);

/// Whether \p Info, a warning of Clang, is an error in OpenCL C.
bool isError(const Diagnostic &Info);

/// What happens to a diagnostic of Clang: it is kept, becomes a warning, or is
/// dropped, if the code is valid in OpenCL C. Clang then accepts or ignores the
/// code.
enum class Suppression : uint8_t { None, Warning, Full };
Suppression getSuppression(const Diagnostic &Info);

} // namespace clang

#endif // KCLC_FRONTEND_DIAGNOSTICS_WORDING_H
