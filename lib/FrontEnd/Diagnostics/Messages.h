//===- Messages.h - Custom errors, warnings and notes -----------*- C++ -*-===//

#ifndef KCLC_FRONTEND_DIAGNOSTICS_MESSAGES_H
#define KCLC_FRONTEND_DIAGNOSTICS_MESSAGES_H

#include "clang/Sema/Sema.h"

namespace clang {

/// Arguments are streamed into the result, as for Clang's own diagnostics.
template <unsigned N>
DiagnosticBuilder error(Sema &S, SourceLocation Loc, const char (&Text)[N]) {
  return S.Diags.Report(
      Loc, S.Diags.getCustomDiagID(DiagnosticsEngine::Error, Text));
}

template <unsigned N>
DiagnosticBuilder warning(Sema &S, SourceLocation Loc, const char (&Text)[N]) {
  return S.Diags.Report(
      Loc, S.Diags.getCustomDiagID(DiagnosticsEngine::Warning, Text));
}

/// Has to follow an error or a warning.
template <unsigned N>
DiagnosticBuilder note(Sema &S, SourceLocation Loc, const char (&Text)[N]) {
  return S.Diags.Report(Loc,
                        S.Diags.getCustomDiagID(DiagnosticsEngine::Note, Text));
}

} // namespace clang

#endif // KCLC_FRONTEND_DIAGNOSTICS_MESSAGES_H
