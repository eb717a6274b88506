//===- DiagnosticLog.cpp - The front end's messages in the build log ------===//

#include "FrontEnd/DiagnosticLog.h"
#include "clang/Sema/SemaDiagnostic.h"

using namespace clang;

/// Clang's words for a failed overload resolution speak of candidates that the
/// program cannot see.
static const char *getOwnWording(unsigned Id) {
  switch (Id) {
  case diag::err_ovl_no_viable_function_in_call:
    return "no matching builtin function for call to %0";
  case diag::err_ovl_ambiguous_call:
    return "call to builtin %0 is ambiguous due to multiple possible argument "
           "type matches";
  default:
    return nullptr;
  }
}

void DiagnosticLog::HandleDiagnostic(DiagnosticsEngine::Level Level,
                                     const Diagnostic &Info) {
  DiagnosticConsumer::HandleDiagnostic(Level, Info);
  // Notes that point at a built-in function's declaration have no place.
  if (Level == DiagnosticsEngine::Note && Info.getLocation().isInvalid())
    return;

  SmallString<128> Text;
  if (const char *Own = getOwnWording(Info.getID()))
    Info.FormatDiagnostic(Own, Own + strlen(Own), Text);
  else
    Info.FormatDiagnostic(Text);

  if (!Printer || !Info.hasSourceManager() || Info.getLocation().isInvalid()) {
    TextDiagnostic::printDiagnosticLevel(Log, Level, /*ShowColors=*/false);
    Log << Text << '\n';
    return;
  }
  Printer->emitDiagnostic(
      FullSourceLoc(Info.getLocation(), Info.getSourceManager()), Level, Text,
      Info.getRanges(), Info.getFixItHints());
}
