//===- FailedRequest.cpp - Why a request has no result --------------------===//

#include "Interface/FailedRequest.h"
#include "Driver/Instance.h"
#include "Support/Recovery.h"
#include "llvm/ADT/SmallString.h"
#include "llvm/Support/PrettyStackTrace.h"
#include "llvm/Support/raw_ostream.h"

using namespace clang;
using namespace llvm;

/// The infrastructure notes what it works on: a pass with its function, or the
/// declaration that is being parsed, with file and line.
static void describePlace(SmallVectorImpl<char> &Place) {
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
  if (sys::Exceptions::ranOutOfMemory()) {
    Stream << Reason << '\n';
    return;
  }
  if (Model)
    Stream << Model->getLog();
  if (hasProgramErrors(Data))
    return;
  SmallString<256> Place;
  describePlace(Place);
  Stream << "Internal compiler error: " << Reason;
  if (!Place.empty())
    Stream << " (" << Place.str().split('\n').first.rtrim('.') << ')';
  Stream << ". Please report it with the program.\n";
}
