//===- DiagnosticLog.h - The front end's messages in the build log --------===//

#ifndef KCLC_FRONTEND_DIAGNOSTICS_DIAGNOSTICLOG_H
#define KCLC_FRONTEND_DIAGNOSTICS_DIAGNOSTICLOG_H

#include "FrontEnd/Diagnostics/WrongCall.h"
#include "FrontEnd/SpaceCasts.h"
#include "clang/Frontend/TextDiagnostic.h"

namespace clang {

class DiagnosticLog : public DiagnosticConsumer {
  llvm::raw_ostream &Log;
  DiagnosticOptions &Options;
  SpaceCasts &Casts;
  const bool SuppressNotes;
  /// Clang's own switch would count warnings that are not shown, too.
  const bool WarningsAsErrors;
  std::unique_ptr<TextDiagnostic> Printer;

  /// The last error, a call that no function fits: the notes behind it say what
  /// to print.
  struct PendingCall {
    WrongCall Call;
    FullSourceLoc Place;
    std::string Text;
    SmallVector<CharSourceRange, 2> Ranges;
  };
  llvm::Optional<PendingCall> Pending;
  /// The last message was none, so that its notes are none either.
  bool IsPardoned = false;

public:
  /// \p Casts learns from the casts that Clang refuses.
  DiagnosticLog(llvm::raw_ostream &Log, DiagnosticOptions &Options,
                SpaceCasts &Casts, bool SuppressNotes, bool WarningsAsErrors)
      : Log(Log), Options(Options), Casts(Casts), SuppressNotes(SuppressNotes),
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
    printWrongCall();
    Printer.reset();
  }
  void HandleDiagnostic(DiagnosticsEngine::Level Level,
                        const Diagnostic &Info) override;

private:
  /// How much of a message is left in this language.
  DiagnosticsEngine::Level judge(DiagnosticsEngine::Level Level,
                                 const Diagnostic &Info);
  void print(FullSourceLoc Place, DiagnosticsEngine::Level Level,
             StringRef Text, ArrayRef<CharSourceRange> Ranges,
             ArrayRef<FixItHint> Hints);
  void printWrongCall();
};

} // namespace clang

#endif // KCLC_FRONTEND_DIAGNOSTICS_DIAGNOSTICLOG_H
