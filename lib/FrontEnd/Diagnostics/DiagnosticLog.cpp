//===- DiagnosticLog.cpp - Write Clang's diagnostics to the build log -----===//

#include "FrontEnd/Diagnostics/DiagnosticLog.h"
#include "FrontEnd/Diagnostics/Wording.h"
#include "FrontEnd/FrontEnd.h"
#include "FrontEnd/Language/ObjectTypes.h"
#include "clang/AST/ASTContext.h"
#include "clang/AST/ASTDiagnostic.h"
#include "clang/Lex/Lexer.h"
#include "clang/Sema/SemaDiagnostic.h"

using namespace clang;

/// Removes the private address space, the default of variables, from \p Type.
static QualType withoutPrivate(QualType Type, ASTContext &Context) {
  if (Type.getAddressSpace() != LangAS::opencl_private)
    return Type;
  // Qualifiers of an array are also on its elements.
  Qualifiers Rest;
  // This also strips the element type, which getUnqualifiedType would leave alone, and collects
  // what it removed in Rest. A const __private array thus becomes a plain one and gets only const
  // back.
  const QualType Plain = Context.getUnqualifiedArrayType(Type, Rest);
  Rest.removeAddressSpace();
  return Context.getQualifiedType(Plain, Rest);
}

/// Prints types with the names that programs use: the vendor's images with
/// their own, and images without the access that is part of Clang's type.
static void formatArgument(DiagnosticsEngine::ArgumentKind Kind, intptr_t Value,
                           StringRef Modifier, StringRef Argument,
                           ArrayRef<DiagnosticsEngine::ArgumentValue> Previous,
                           SmallVectorImpl<char> &Output, void *Cookie,
                           ArrayRef<intptr_t> Types) {
  ASTContext &Context = *static_cast<ASTContext *>(Cookie);
  // Overwrites the value with the simplified type and returns the vendor's type, if there is one,
  // looked up from the type as it was given.
  const auto Simplify = [&](intptr_t &Value) {
    const QualType Type =
        QualType::getFromOpaquePtr(reinterpret_cast<void *>(Value));
    Value = reinterpret_cast<intptr_t>(
        withoutPrivate(Type, Context).getAsOpaquePtr());
    return getObjectType(Type);
  };
  const ObjectType *Object = nullptr;
  if (Kind == DiagnosticsEngine::ak_qualtype) {
    Object = Simplify(Value);
  } else if (Kind == DiagnosticsEngine::ak_qualtype_pair) {
    auto &Pair = *reinterpret_cast<TemplateDiffTypes *>(Value);
    const ObjectType *From = Simplify(Pair.FromType),
                     *To = Simplify(Pair.ToType);
    // A pair is printed one side at a time, and PrintFromType tells which side this call is for.
    Object = Pair.PrintFromType ? From : To;
  }
  if (Object) {
    llvm::raw_svector_ostream(Output) << '\'' << Object->Name << '\'';
    return;
  }
  FormatASTNodeDiagnosticArgument(Kind, Value, Modifier, Argument, Previous,
                                  Output, Cookie, Types);
}

void DiagnosticLog::describeTypes(DiagnosticsEngine &Diagnostics,
                                  ASTContext &Context) {
  Diagnostics.SetArgToStringFn(formatArgument, &Context);
}

// DiagnosticsEngine doesn't provide a function that clears these private
// members alone. Explicit instantiations may access private members.
template <bool DiagnosticsEngine::*...Flags> struct ErrorFlags {
  // The members to clear are template arguments, so the friend can reach them without naming them
  // itself.
  friend void clearErrors(DiagnosticsEngine &Diagnostics) {
    ((Diagnostics.*Flags = false), ...);
  }
};
template struct ErrorFlags<&DiagnosticsEngine::ErrorOccurred,
                           &DiagnosticsEngine::UncompilableErrorOccurred,
                           &DiagnosticsEngine::UnrecoverableErrorOccurred>;
// Makes the friend visible to ordinary name lookup, which the calls below depend on.
void clearErrors(DiagnosticsEngine &Diagnostics);

/// A macro replaces hints for loops. Moves \p Loc out of it, and uses the name
/// from the source in \p Text.
static void restoreLoopHint(FullSourceLoc &Loc, SmallVectorImpl<char> &Text) {
  constexpr llvm::StringLiteral Hint = "opencl_unroll_hint";
  const StringRef Given(Text.data(), Text.size());
  const size_t At = Given.find(Hint);
  // Outside a macro, the name in the message is already the one in the source.
  if (At == StringRef::npos || !Loc.isValid() || !Loc.isMacroID())
    return;
  // From here on, the location is in the file, where the token that the program wrote can be
  // measured and read.
  Loc = Loc.getFileLoc();
  const SourceManager &Sources = Loc.getManager();
  const StringRef Name(Sources.getCharacterData(Loc),
                       Lexer::MeasureTokenLength(Loc, Sources, LangOptions()));
  // If the hint starts at 1, after a quote, its 18 characters end before 19, and the rest is taken
  // from there. The result needs its own string, because Given points into Text, which is
  // overwritten next.
  const std::string Restored =
      (Given.take_front(At) + Name + Given.substr(At + Hint.size())).str();
  Text.assign(Restored.begin(), Restored.end());
}

// The printer exists only between BeginSourceFile and EndSourceFile. Messages outside that time,
// or without a location, get just their level and text.
void DiagnosticLog::print(FullSourceLoc Loc, DiagnosticsEngine::Level Level,
                          StringRef Text, ArrayRef<CharSourceRange> Ranges,
                          ArrayRef<FixItHint> Hints) {
  if (Printer && Loc.isValid()) {
    Printer->emitDiagnostic(Loc, Level, Text, Ranges, Hints);
    return;
  }
  TextDiagnostic::printDiagnosticLevel(Log, Level, /*ShowColors=*/false);
  Log << Text << '\n';
}

// Prints the call that was held back, once its notes are complete. An error text derived from the
// notes replaces Clang's and needs no further note; otherwise Clang's text is printed, followed by
// a note if notes are wanted and there is one.
void DiagnosticLog::printWrongCall() {
  if (!Pending)
    return;
  const std::string Error = Pending->Call.getError();
  print(Pending->Loc, DiagnosticsEngine::Error,
        Error.empty() ? Pending->Text : Error, Pending->Ranges, None);
  const std::string Note =
      Error.empty() && !Options.SuppressNotes ? Pending->Call.getNote() : "";
  if (!Note.empty())
    print(Pending->Loc, DiagnosticsEngine::Note, Note, None, None);
  Pending.reset();
}

DiagnosticsEngine::Level DiagnosticLog::getLevel(DiagnosticsEngine::Level Level,
                                                 const Diagnostic &Info) {
  const Suppression Suppressed = getSuppression(Info);
  // The engine marked the error before it came here. Its marks are cleared only if no earlier
  // error was counted, or a failed compilation would look successful.
  if (Suppressed != Suppression::None && !getNumErrors())
    clearErrors(const_cast<DiagnosticsEngine &>(*Info.getDiags()));
  if (Suppressed == Suppression::Full)
    return DiagnosticsEngine::Ignored;
  if (Suppressed == Suppression::Warning)
    Level = DiagnosticsEngine::Warning;
  // Tested before the options, so that ignoring warnings can't hide what counts as an error here.
  if (isError(Info))
    return DiagnosticsEngine::Error;
  if (Level != DiagnosticsEngine::Warning)
    return Level;
  // IgnoreWarnings wins if both options are set.
  return Options.IgnoreWarnings     ? DiagnosticsEngine::Ignored
         : Options.WarningsAsErrors ? DiagnosticsEngine::Error
                                    : Level;
}

void DiagnosticLog::HandleDiagnostic(DiagnosticsEngine::Level Level,
                                     const Diagnostic &Info) {
  // Comes before anything can return, so that suppressed diagnostics are recorded as well.
  Casts.record(Info);
  const bool IsNote = Level == DiagnosticsEngine::Note;
  // Notes keep their level and share the fate of the message before them, which is why
  // IsSuppressed outlives the call.
  if (!IsNote) {
    Level = getLevel(Level, Info);
    IsSuppressed = Level == DiagnosticsEngine::Ignored;
  }
  if (IsSuppressed)
    return;
  // Counts the message with its adjusted level. getLevel has to run first, as it asks for the
  // errors before this one.
  DiagnosticConsumer::HandleDiagnostic(Level, Info);
  // Notes about built-in functions have no location.
  if (IsNote && Info.getLocation().isInvalid()) {
    if (Pending)
      Pending->Call.addNote(Info);
    return;
  }
  if (IsNote && Options.SuppressNotes)
    return;
  // A held-back call goes out before the next message, which keeps the log in order and frees
  // Pending for a new call.
  printWrongCall();

  SmallString<128> Text(quoteProgram(Info));
  // The text from quoteProgram comes first, then a replacement, then Clang's own wording.
  const char *Replacement = getReplacementText(Info);
  if (Text.empty() && Replacement)
    Info.FormatDiagnostic(Replacement, Replacement + strlen(Replacement), Text);
  else if (Text.empty())
    Info.FormatDiagnostic(Text);
  FullSourceLoc Loc;
  if (Info.hasSourceManager())
    Loc = FullSourceLoc(Info.getLocation(), Info.getSourceManager());
  restoreLoopHint(Loc, Text);
  // The text and ranges are copied, since Info is gone by the time the call is printed.
  if (Info.getID() == diag::err_ovl_no_viable_function_in_call)
    Pending = {WrongCall(Info),
               Loc,
               Text.str().str(),
               {Info.getRanges().begin(), Info.getRanges().end()}};
  else
    print(Loc, Level, Text, Info.getRanges(), Info.getFixItHints());
}
