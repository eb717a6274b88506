//===- DiagnosticLog.h - The front end's messages in the build log --------===//

#ifndef KCLC_FRONTEND_DIAGNOSTICLOG_H
#define KCLC_FRONTEND_DIAGNOSTICLOG_H

#include "clang/Basic/Diagnostic.h"
#include "clang/Frontend/TextDiagnostic.h"

namespace clang {

class DiagnosticLog : public DiagnosticConsumer {
  llvm::raw_ostream &Log;
  DiagnosticOptions &Options;
  const bool SuppressNotes;
  /// Clang's own switch would count warnings that are not shown, too.
  const bool WarningsAsErrors;
  std::unique_ptr<TextDiagnostic> Printer;

  /// The last error was a call that no function of a built-in family fits.
  /// Clang explains each of them; one sentence says it all: which argument is
  /// the first that none takes.
  struct {
    FullSourceLoc Call;
    unsigned Position = 0;
    std::string Type;
  } Misfit;

public:
  DiagnosticLog(llvm::raw_ostream &Log, DiagnosticOptions &Options,
                bool SuppressNotes, bool WarningsAsErrors)
      : Log(Log), Options(Options), SuppressNotes(SuppressNotes),
        WarningsAsErrors(WarningsAsErrors) {}

  /// Makes messages name types as programs do. To be called once \p Diagnostics
  /// serves an analysis.
  static void describeTypes(DiagnosticsEngine &Diagnostics,
                            ASTContext &Context);

  void BeginSourceFile(const LangOptions &Language,
                       const Preprocessor *) override {
    Printer = std::make_unique<TextDiagnostic>(Log, Language, &Options);
  }
  void EndSourceFile() override {
    explainMisfit();
    Printer.reset();
  }
  void HandleDiagnostic(DiagnosticsEngine::Level Level,
                        const Diagnostic &Info) override;

private:
  void noteMisfit(const Diagnostic &Info);
  void explainMisfit();
};

} // namespace clang

#endif // KCLC_FRONTEND_DIAGNOSTICLOG_H
