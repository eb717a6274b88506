//===- DiagnosticLog.cpp - The front end's messages in the build log ------===//

#include "FrontEnd/DiagnosticLog.h"
#include "FrontEnd/Language/ObjectTypes.h"
#include "clang/AST/ASTContext.h"
#include "clang/AST/ASTDiagnostic.h"
#include "clang/Sema/SemaDiagnostic.h"

using namespace clang;

/// Words that fit this language better than Clang's own, with the same
/// arguments.
static const char *getOwnWording(unsigned Id) {
  // The texts returned here are format strings for Clang's own arguments, so %0 may stand only
  // where the diagnostic has an argument 0 that suits the sentence. A null result makes the caller
  // keep Clang's text.
  switch (Id) {
  // Clang would speak of candidates that the program cannot see.
  case diag::err_ovl_no_viable_function_in_call:
  case diag::err_opencl_builtin_expected_type:
  case diag::err_opencl_builtin_pipe_first_arg:
  case diag::err_opencl_builtin_pipe_invalid_arg:
    return "no matching builtin function for call to %0";
  // Five different complaints share one sentence. It uses no argument, so the function's name is
  // spelled out.
  case diag::err_opencl_enqueue_kernel_blocks_no_args:
  case diag::err_opencl_enqueue_kernel_blocks_non_local_void_args:
  case diag::err_opencl_enqueue_kernel_incorrect_args:
  case diag::err_opencl_enqueue_kernel_invalid_local_size_type:
  case diag::err_opencl_enqueue_kernel_local_size_args:
    return "no matching builtin function for call to 'enqueue_kernel'";
  case diag::err_ovl_ambiguous_call:
    return "call to builtin %0 is ambiguous due to multiple possible argument "
           "type matches";

  case diag::err_opencl_type_struct_or_union_field:
    return "OpenCL does not permit fields of type %0.";
  case diag::err_invalid_type_for_program_scope_var:
    return "OpenCL does not permit %0 typed global variables.";
  case diag::err_event_t_addr_space_qual:
    return "OpenCL event_t must be __private qualified.";
  case diag::err_opencl_type_can_only_be_used_as_function_parameter:
    return "OpenCL does not permit variables of type %0.";
  case diag::err_opencl_pointer_to_type:
    return "OpenCL does not permit pointers to type %0.";
  case diag::err_opencl_function_pointer:
    return "OpenCL does not permit pointers to functions.";
  case diag::err_opencl_invalid_type_array:
    return "OpenCL does not permit arrays of type %0.";
  case diag::err_opencl_invalid_return:
    return "OpenCL functions cannot return type %0.";
  case diag::err_opencl_multiple_access_qualifiers:
    return "multiple OpenCL access attributes specified for type";

  case diag::err_static_kernel:
    return "OpenCL does not permit kernel functions to have static "
           "storage-class.";
  case diag::err_expected_kernel_void_return_type:
    return "OpenCL kernel functions must have void return type";
  case diag::err_bad_kernel_param_type:
    return "OpenCL kernel arguments cannot be of type %0.";
  case diag::err_kernel_arg_address_space:
    return "__kernel function arguments declared to be a pointer of a type can "
           "point to only: __global, __local or __constant";
  case diag::err_opencl_ptrptr_kernel_param:
    return "Arguments to __kernel functions in a program cannot be declared as "
           "a pointer to a pointer(s)";

  // Argument 2 picks one of the three alternatives, counted from 0. With 1, the message reads
  // "arithmetic on A and B", where A and B are arguments 0 and 1.
  case diag::err_typecheck_op_on_nonoverlapping_address_space_pointers:
    return "%select{comparison between %0 and %1|arithmetic on %0 and %1|"
           "incompatible address spaces (%0 and %1)}2";

  case diag::err_opencl_invalid_param:
  case diag::err_opencl_half_declaration:
    return "'half' is an OpenCL extension, cl_khr_fp16 must be enabled";
  default:
    return nullptr;
  }
}

/// What a variable's own address space is goes without saying.
static QualType withoutPrivate(QualType Type, const ASTContext &Context) {
  if (Type.getAddressSpace() != LangAS::opencl_private)
    return Type;
  // Other qualifiers survive: a const __private int is printed as const int. The address space
  // that a pointer points to belongs to the pointee's type and is not touched.
  Qualifiers Rest = Type.getQualifiers();
  Rest.removeAddressSpace();
  return Context.getQualifiedType(Type.getUnqualifiedType(), Rest);
}

/// Names types as programs do: the vendor's images by their own names, and
/// images without the access that Clang makes part of the type.
static void formatArgument(DiagnosticsEngine::ArgumentKind Kind, intptr_t Value,
                           StringRef Modifier, StringRef Argument,
                           ArrayRef<DiagnosticsEngine::ArgumentValue> Previous,
                           SmallVectorImpl<char> &Output, void *Cookie,
                           ArrayRef<intptr_t> Types) {
  // The cookie is the context that describeTypes registered, so that context has to live as long
  // as types are printed through this function.
  const ASTContext &Context = *static_cast<ASTContext *>(Cookie);
  const auto Simplify = [&](intptr_t Value) {
    const QualType Type =
        QualType::getFromOpaquePtr(reinterpret_cast<void *>(Value));
    return reinterpret_cast<intptr_t>(
        withoutPrivate(Type, Context).getAsOpaquePtr());
  };
  if (Kind == DiagnosticsEngine::ak_qualtype) {
    // The vendor's types are looked up first, because Clang's printer at the end would write its
    // own name for them.
    if (const ObjectType *Object = getObjectType(
            QualType::getFromOpaquePtr(reinterpret_cast<void *>(Value)))) {
      llvm::raw_svector_ostream(Output) << '\'' << Object->Name << '\'';
      return;
    }
    Value = Simplify(Value);
  } else if (Kind == DiagnosticsEngine::ak_qualtype_pair) {
    // The value of a pair is a pointer to both types. They are replaced in place, so that the call
    // below prints the simplified ones.
    auto &Pair = *reinterpret_cast<TemplateDiffTypes *>(Value);
    Pair.FromType = Simplify(Pair.FromType);
    Pair.ToType = Simplify(Pair.ToType);
  }
  FormatASTNodeDiagnosticArgument(Kind, Value, Modifier, Argument, Previous,
                                  Output, Cookie, Types);
}

// The engine holds one such function, and setting it replaces the one before. Whoever sets it last
// decides how types are printed.
void DiagnosticLog::describeTypes(DiagnosticsEngine &Diagnostics,
                                  ASTContext &Context) {
  Diagnostics.SetArgToStringFn(formatArgument, &Context);
}

// Keeps the mismatch that lies furthest to the right among all candidates. If three candidates
// fail at arguments 1, 3 and 2, position 3 remains: one candidate accepted everything before it,
// and none got past it.
void DiagnosticLog::noteMisfit(const Diagnostic &Info) {
  if (Info.getID() != diag::note_ovl_candidate_bad_conv &&
      Info.getID() != diag::note_ovl_candidate_bad_conv_incomplete)
    return;
  // The note's text numbers them: 3 is the argument's type, 6 its position.
  const unsigned Position = Info.getRawArg(6);
  // Positions count from 1, so the initial 0 means that nothing was noted. On a tie the first note
  // wins, and its type is kept.
  if (Position <= Misfit.Position)
    return;
  Misfit.Position = Position;
  // The type is stored as text, because the diagnostic's arguments are valid only while it is
  // being handled.
  Misfit.Type =
      QualType::getFromOpaquePtr(reinterpret_cast<void *>(Info.getRawArg(3)))
          .getUnqualifiedType()
          .getAsString();
}

// Prints the collected mismatch as a single note at the call. It runs before the next message is
// printed and at the end of the source file, when no more candidates can follow. It writes to the
// printer directly, so the note doesn't come back through HandleDiagnostic.
void DiagnosticLog::explainMisfit() {
  if (Misfit.Position && Printer && !SuppressNotes) {
    const std::string Text = "no variant of the function takes '" +
                             Misfit.Type + "' as argument " +
                             std::to_string(Misfit.Position);
    Printer->emitDiagnostic(Misfit.Call, DiagnosticsEngine::Note, Text, None,
                            None);
  }
  // Reset even if nothing was printed; otherwise a later call would start from this one's
  // position.
  Misfit = {};
}

/// Without doubles, printf takes a float as it is. Clang still expects a double
/// for %f.
static bool isFloatForDouble(const Diagnostic &Info) {
  if (Info.getID() != diag::warn_format_conversion_argument_type_mismatch)
    return false;
  // Argument 1 is the type that was passed, and argument 0 the expected one as text, including its
  // opening quote. The prefix without a closing quote also matches vectors such as 'double4'.
  const auto Given =
      QualType::getFromOpaquePtr(reinterpret_cast<void *>(Info.getRawArg(1)));
  const auto *Vector = Given->getAs<VectorType>();
  // For a vector, the element type decides, so float4 is treated like float.
  return StringRef(Info.getArgStdStr(0)).startswith("'double") &&
         (Vector ? Vector->getElementType() : Given)
             ->isSpecificBuiltinType(BuiltinType::Float);
}

// The engine counts errors in private members that nobody else sets. An
// explicit instantiation may name them.
template <bool DiagnosticsEngine::*...Flags> struct ErrorFlags {
  // A friend defined in the class may use the template's arguments, and the fold sets each of the
  // listed members to false.
  friend void clearErrors(DiagnosticsEngine &Diagnostics) {
    ((Diagnostics.*Flags = false), ...);
  }
};
template struct ErrorFlags<&DiagnosticsEngine::ErrorOccurred,
                           &DiagnosticsEngine::UncompilableErrorOccurred,
                           &DiagnosticsEngine::UnrecoverableErrorOccurred>;
// Without this declaration in the namespace, calls wouldn't find the friend, as ErrorFlags isn't
// associated with the argument's type.
void clearErrors(DiagnosticsEngine &Diagnostics);

/// Errors after which Clang goes on as if the words were not there. Programs
/// that other compilers take have them.
static bool isForgivable(unsigned Id) {
  return Id == diag::err_opencl_invalid_access_qualifier;
}

// Settles the level first, then lets the base class count the message, and only then decides what
// is printed and how. Messages dropped before the count leave no trace in the number of errors or
// warnings.
void DiagnosticLog::HandleDiagnostic(DiagnosticsEngine::Level Level,
                                     const Diagnostic &Info) {
  if (isFloatForDouble(Info))
    return;
  if (isForgivable(Info.getID())) {
    Level = DiagnosticsEngine::Warning;
    // The engine has already marked this one as an error. The marks may go only if no real error
    // came before, and the count doesn't include the current message yet.
    if (!getNumErrors())
      clearErrors(const_cast<DiagnosticsEngine &>(*Info.getDiags()));
    // The engine saw an error and didn't apply its switch for warnings, so it is checked here.
    if (Info.getDiags()->getIgnoreAllWarnings())
      return;
  }
  // This comes after the downgrade above, so a forgiven error fails the build again when warnings
  // count as errors.
  if (WarningsAsErrors && Level == DiagnosticsEngine::Warning)
    Level = DiagnosticsEngine::Error;
  DiagnosticConsumer::HandleDiagnostic(Level, Info);
  // Notes that point at a built-in function's declaration have no place.
  if (Level == DiagnosticsEngine::Note && Info.getLocation().isInvalid())
    return noteMisfit(Info);
  if (Level == DiagnosticsEngine::Note && SuppressNotes)
    return;
  // The previous call's note has to appear before this message. It also clears the old state
  // before a new call is recorded.
  explainMisfit();
  if (Info.getID() == diag::err_ovl_no_viable_function_in_call)
    Misfit.Call = FullSourceLoc(Info.getLocation(), Info.getSourceManager());

  SmallString<128> Text;
  if (const char *Own = getOwnWording(Info.getID()))
    Info.FormatDiagnostic(Own, Own + strlen(Own), Text);
  else
    Info.FormatDiagnostic(Text);

  // Without a printer or a location there is no source line to show, so only the level and the
  // text are written.
  if (!Printer || !Info.hasSourceManager() || Info.getLocation().isInvalid()) {
    TextDiagnostic::printDiagnosticLevel(Log, Level, /*ShowColors=*/false);
    Log << Text << '\n';
    return;
  }
  Printer->emitDiagnostic(
      FullSourceLoc(Info.getLocation(), Info.getSourceManager()), Level, Text,
      Info.getRanges(), Info.getFixItHints());
}
