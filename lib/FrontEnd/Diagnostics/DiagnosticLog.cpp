//===- DiagnosticLog.cpp - The front end's messages in the build log ------===//

#include "FrontEnd/Diagnostics/DiagnosticLog.h"
#include "FrontEnd/Diagnostics/Wording.h"
#include "FrontEnd/Language/ObjectTypes.h"
#include "clang/AST/ASTContext.h"
#include "clang/AST/ASTDiagnostic.h"
#include "clang/Sema/SemaDiagnostic.h"

using namespace clang;

/// What a variable's own address space is goes without saying.
static QualType withoutPrivate(QualType Type, ASTContext &Context) {
  if (Type.getAddressSpace() != LangAS::opencl_private)
    return Type;
  // Those of an array stand on its elements, too.
  Qualifiers Rest;
  const QualType Plain = Context.getUnqualifiedArrayType(Type, Rest);
  Rest.removeAddressSpace();
  return Context.getQualifiedType(Plain, Rest);
}

/// Names types as programs do: the vendor's images by their own names, and
/// images without the access that Clang makes part of the type.
static void formatArgument(DiagnosticsEngine::ArgumentKind Kind, intptr_t Value,
                           StringRef Modifier, StringRef Argument,
                           ArrayRef<DiagnosticsEngine::ArgumentValue> Previous,
                           SmallVectorImpl<char> &Output, void *Cookie,
                           ArrayRef<intptr_t> Types) {
  ASTContext &Context = *static_cast<ASTContext *>(Cookie);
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

// The engine counts errors in private members that nobody else sets. An
// explicit instantiation may name them.
template <bool DiagnosticsEngine::*...Flags> struct ErrorFlags {
  friend void clearErrors(DiagnosticsEngine &Diagnostics) {
    ((Diagnostics.*Flags = false), ...);
  }
};
template struct ErrorFlags<&DiagnosticsEngine::ErrorOccurred,
                           &DiagnosticsEngine::UncompilableErrorOccurred,
                           &DiagnosticsEngine::UnrecoverableErrorOccurred>;
void clearErrors(DiagnosticsEngine &Diagnostics);

void DiagnosticLog::print(FullSourceLoc Place, DiagnosticsEngine::Level Level,
                          StringRef Text, ArrayRef<CharSourceRange> Ranges,
                          ArrayRef<FixItHint> Hints) {
  if (Printer && Place.isValid()) {
    Printer->emitDiagnostic(Place, Level, Text, Ranges, Hints);
    return;
  }
  TextDiagnostic::printDiagnosticLevel(Log, Level, /*ShowColors=*/false);
  Log << Text << '\n';
}

void DiagnosticLog::printWrongCall() {
  if (!Pending)
    return;
  const std::string Error = Pending->Call.getError();
  print(Pending->Place, DiagnosticsEngine::Error,
        Error.empty() ? Pending->Text : Error, Pending->Ranges, None);
  const std::string Note =
      Error.empty() && !SuppressNotes ? Pending->Call.getNote() : "";
  if (!Note.empty())
    print(Pending->Place, DiagnosticsEngine::Note, Note, None, None);
  Pending.reset();
}

DiagnosticsEngine::Level DiagnosticLog::judge(DiagnosticsEngine::Level Level,
                                              const Diagnostic &Info) {
  const Suppression Mercy = getPardon(Info);
  const DiagnosticsEngine &Engine = *Info.getDiags();
  if (Mercy != Suppression::None && !getNumErrors())
    clearErrors(const_cast<DiagnosticsEngine &>(Engine));
  if (Mercy == Suppression::Whole ||
      (Mercy == Suppression::Warning && Engine.getIgnoreAllWarnings()))
    return DiagnosticsEngine::Ignored;
  if (Mercy == Suppression::Warning)
    Level = DiagnosticsEngine::Warning;
  return (WarningsAsErrors && Level == DiagnosticsEngine::Warning) ||
                 isError(Info)
             ? DiagnosticsEngine::Error
             : Level;
}

void DiagnosticLog::HandleDiagnostic(DiagnosticsEngine::Level Level,
                                     const Diagnostic &Info) {
  Casts.learn(Info);
  const bool IsNote = Level == DiagnosticsEngine::Note;
  if (!IsNote) {
    Level = judge(Level, Info);
    IsPardoned = Level == DiagnosticsEngine::Ignored;
  }
  if (IsPardoned)
    return;
  DiagnosticConsumer::HandleDiagnostic(Level, Info);
  // Notes that point at a built-in function's declaration have no place.
  if (IsNote && Info.getLocation().isInvalid()) {
    if (Pending)
      Pending->Call.learn(Info);
    return;
  }
  if (IsNote && SuppressNotes)
    return;
  printWrongCall();

  SmallString<128> Text(quoteProgram(Info));
  const char *Own = getOwnWording(Info);
  if (Text.empty() && Own)
    Info.FormatDiagnostic(Own, Own + strlen(Own), Text);
  else if (Text.empty())
    Info.FormatDiagnostic(Text);
  FullSourceLoc Place;
  if (Info.hasSourceManager())
    Place = FullSourceLoc(Info.getLocation(), Info.getSourceManager());
  if (Info.getID() == diag::err_ovl_no_viable_function_in_call)
    Pending = {WrongCall(Info),
               Place,
               Text.str().str(),
               {Info.getRanges().begin(), Info.getRanges().end()}};
  else
    print(Place, Level, Text, Info.getRanges(), Info.getFixItHints());
}
