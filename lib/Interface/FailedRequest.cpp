//===- FailedRequest.cpp - Describe why a request has failed --------------===//

#include "Interface/FailedRequest.h"
#include "Driver/Instance.h"
#include "Support/FaultHandler.h"
#include "Support/Recovery.h"
#include "llvm/ADT/SmallString.h"
#include "llvm/Support/PrettyStackTrace.h"
#include "llvm/Support/raw_ostream.h"

using namespace clang;
using namespace llvm;

/// LLVM records its current work: a pass and its function, or a declaration
/// with its location.
static void describeCurrentWork(SmallVectorImpl<char> &Place) {
  raw_svector_ostream Stream(Place);
  if (const auto *Innermost =
          static_cast<const PrettyStackTraceEntry *>(SavePrettyStackState()))
    Innermost->print(Stream);
}

static bool hasProgramErrors(const CompilationModelData &Data) {
  return Data.Instance && Data.Instance->Context &&
         Data.Instance->Context->getNumErrors();
}

void clang::describeFailure(const CompilationModelData &Data,
                            CompilationModel *Model,
                            SmallVectorImpl<char> &Log) {
  raw_svector_ostream Stream(Log);
  const char *Reason = sys::Exceptions::get_currthrd_SETJMP_reason();
  const bool HasCrashed = StringRef(Reason) == sys::CrashReason;
  if (sys::Exceptions::hasRefusedProgram() ||
      (sys::Exceptions::ranOutOfMemory() && !HasCrashed)) {
    Stream << Reason << '\n';
    return;
  }
  if (Model)
    Stream << Model->getLog();
  const FrontEnd *SourceCompiler =
      Data.Instance ? std::exchange(Data.Instance->SourceCompiler, nullptr)
                    : nullptr;
  // After errors in the program, Clang's own faults are usually consequences.
  const StringRef Errors =
      SourceCompiler ? SourceCompiler->getErrors() : StringRef();
  Stream << Errors;
  if (!Errors.empty() || hasProgramErrors(Data))
    return;
  SmallString<256> Place;
  // After a crash, the records may be broken, too.
  sys::runRecoverable([&] { describeCurrentWork(Place); });
  std::string Line = std::string("Internal compiler error: ") + Reason;
  if (!Place.empty())
    Line += " (" + Place.str().split('\n').first.rtrim('.').str() + ')';
  std::replace(Line.begin(), Line.end(), '\n', ' ');
  Stream << Line << ". Please report it with the program.\n";
}
