//===- DiagnosticLog.h - Write Clang's diagnostics to the build log -------===//

#ifndef KCLC_FRONTEND_DIAGNOSTICS_DIAGNOSTICLOG_H
#define KCLC_FRONTEND_DIAGNOSTICS_DIAGNOSTICLOG_H

#include "FrontEnd/Diagnostics/WrongCall.h"
#include "FrontEnd/SpaceCasts.h"
#include "clang/Frontend/TextDiagnostic.h"

namespace clang {
struct FrontEndOptions;

class DiagnosticLog : public DiagnosticConsumer {
  llvm::raw_ostream &Log;
  DiagnosticOptions &Format;
  SpaceCasts &Casts;
  /// IgnoreWarnings and WarningsAsErrors are handled here. Clang's own options
  /// would also affect diagnostics that are errors or suppressed in OpenCL C,
  /// but no custom warnings.
  const FrontEndOptions &Options;
  std::unique_ptr<TextDiagnostic> Printer;

  /// The last error if it's a call that no function matches. The notes that
  /// follow determine its text.
  struct PendingCall {
    WrongCall Call;
    FullSourceLoc Loc;
    std::string Text;
    SmallVector<CharSourceRange, 2> Ranges;
  };
  llvm::Optional<PendingCall> Pending;
  /// Whether the last diagnostic was suppressed, and its notes are, too.
  bool IsSuppressed = false;

public:
  /// Adds casts that Clang rejects to \p Casts.
  DiagnosticLog(llvm::raw_ostream &Log, DiagnosticOptions &Format,
                SpaceCasts &Casts, const FrontEndOptions &Options)
      : Log(Log), Format(Format), Casts(Casts), Options(Options) {}

  /// Makes diagnostics print types with the names that programs use. Has to be
  /// called after Sema is created, which installs Clang's printer.
  static void describeTypes(DiagnosticsEngine &Diagnostics,
                            ASTContext &Context);

  void BeginSourceFile(const LangOptions &Language,
                       const Preprocessor *) override {
    Printer = std::make_unique<TextDiagnostic>(Log, Language, &Format);
  }
  void EndSourceFile() override {
    printWrongCall();
    Printer.reset();
  }
  void HandleDiagnostic(DiagnosticsEngine::Level Level,
                        const Diagnostic &Info) override;

private:
  /// Returns the level of the diagnostic in OpenCL C.
  DiagnosticsEngine::Level getLevel(DiagnosticsEngine::Level Level,
                                    const Diagnostic &Info);
  void print(FullSourceLoc Loc, DiagnosticsEngine::Level Level, StringRef Text,
             ArrayRef<CharSourceRange> Ranges, ArrayRef<FixItHint> Hints);
  void printWrongCall();
};

} // namespace clang

#endif // KCLC_FRONTEND_DIAGNOSTICS_DIAGNOSTICLOG_H
