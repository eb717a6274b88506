//===- Requests.cpp - The frame around compile and link -------------------===//

#include "Driver/Instance.h"
#include "Driver/LLVMSetup.h"
#include "Interface/CompilationModel.h"
#include "Interface/CompilerContext.h"
#include "Interface/FailedRequest.h"
#include "Support/CapturedErrors.h"
#include "Support/LibraryCalls.h"
#include "Support/Recovery.h"
#include "Support/RequestHeap.h"
#include "Support/RequestScope.h"
#include "Support/ThreadEnd.h"
#include "llvm/ADT/SmallString.h"
#include <unistd.h>

using namespace clang;
using namespace llvm;

struct _cl_compiler_llvm_instance {
  clanglib Compiler;
};

_cl_compiler_llvm_instance *cl_compiler_create_llvm_instance() {
  const sys::LibraryCall Call;
  sys::lookForStops();
  const sys::RequestHeapScope Heap;
  _cl_compiler_llvm_instance *Instance = nullptr;
  sys::runRecoverable([&] { Instance = new _cl_compiler_llvm_instance; });
  return Instance;
}

void cl_compiler_destroy_llvm_instance(_cl_compiler_llvm_instance *Instance) {
  const sys::LibraryCall Call;
  // A handler of Ctrl-C ends the process in the middle of a request, and static
  // objects destroy its instance. Other threads go on, and may be about to use
  // it: they get an error.
  pid_t None = 0;
  if (Instance &&
      !Instance->Compiler.Process.compare_exchange_strong(None, ::getpid()))
    return;
  {
    // The last program's module is in there.
    const sys::RequestHeapScope Heap;
    sys::runRecoverable([&] { delete Instance; });
  }
  giveMemoryBack();
}

static bool isLong(const CompilationModelData &Data) {
  constexpr size_t MostSource = sys::MostSourceForSmallStack;
  size_t Bitcode = 0;
  for (uint32_t I = 0; Data.Inputs && I != Data.NumInputs; ++I)
    if (Data.Inputs[I] && Data.Inputs[I]->object)
      Bitcode += Data.Inputs[I]->object->bitcode_size;
  size_t Source = Data.SourceLang == CL_COMPILER_SOURCE_SIZED_TEXT
                      ? Data.SourceLength
                  : Data.Source ? strnlen(Data.Source, MostSource + 1)
                                : 0;
  for (uint32_t I = 0; Data.Headers && I != Data.NumHeaders; ++I)
    if (Data.Headers[I])
      Source += strnlen(Data.Headers[I], MostSource + 1);
  return Source > MostSource || Bitcode > sys::MostBitcodeForSmallStack;
}

static _cl_compiler_handle *
runRequest(const CompilationModelData &Data,
           HandlePtr (CompilationModel::*Operation)()) {
  const sys::LibraryCall Call;
  _cl_compiler_handle *Result = nullptr;
  std::unique_ptr<CompilationModel> Model;
  SmallString<512> Error;
  auto Run = [&] {
    if (!chooseChip(Data.Target)) {
      Result = refuseChip(Data.Target).release();
      return;
    }
    if (const char *Message = EnterContext(Data.Instance)) {
      Result = GenerateContextErrorHandle(Message).release();
      return;
    }
    Model = CompilationModel::get(Data);
    HandlePtr Handle = (*Model.*Operation)();
    if (const char *Message = LeaveContext(Data.Instance))
      Handle = GenerateContextErrorHandle(Message);
    Model.reset();
    Result = Handle.release();
  };
  // Every object is off its list before it is freed, so that a second error
  // here costs that object alone.
  auto CleanUp = [&] {
    CapturedErrors::abandon();
    // What a crash has left may crash whoever reads it. The instance and the
    // thread must part all the same, or no later request could run.
    const auto Describe = [&] { describeFailure(Data, Model.get(), Error); };
    if (!sys::runRecoverable(Describe) && Error.empty())
      Error = "Internal compiler error\n";
    // Another thread may have it.
    if (sys::Exceptions::ranOutOfMemory() && hasEntered(Data.Instance)) {
      // A thread may end in the middle of any change.
      if (sys::isThreadEnding())
        Data.Instance->abandonAll();
      else
        Data.Instance->abandonRequest();
    }
    while (!sys::runRecoverable([&] {
      LeaveContext(Data.Instance);
      Model.reset();
    })) {
    }
  };
  const auto Refuse = [&] { Result = makeRefusal(Error).release(); };
  const auto Build = [&] {
    delete std::exchange(Result, nullptr);
    Error.clear();
    if (!sys::runRecoverable(Run, CleanUp))
      sys::runRecoverable(Refuse);
  };
  const bool HasRun = isLong(Data) ? sys::runOnRequestStack(Build)
                                   : sys::runOnSmallRequestStack(Build);
  if (!HasRun || !Result) {
    // A signal handler may have forked, and the child has no thread that would
    // end what this one was about to change.
    (void)Model.release();
    delete std::exchange(Result, nullptr);
    Error =
        HasRun ? "The request has ended without a result\n" : "Out of memory\n";
    sys::runRecoverable(Refuse);
  }
  sys::keepHeapOf(Result);
  return Result;
}

_cl_compiler_handle *cl_compiler_compile_source(
    _cl_compiler_llvm_instance *Instance, cl_compiler_target Target,
    uint32_t TargetAttributes, const char *Options, uint32_t NumHeaders,
    const char **Headers, const char **HeaderIncludeNames, const char *Source,
    unsigned long SourceLength, cl_compiler_source_lang SourceLang, void *) {
  CompilationModelData Data{Instance ? &Instance->Compiler : nullptr, Target,
                            TargetAttributes, Options};
  Data.NumHeaders = NumHeaders;
  Data.Headers = Headers;
  Data.HeaderIncludeNames = HeaderIncludeNames;
  Data.Source = Source;
  Data.SourceLength = SourceLength;
  Data.SourceLang = SourceLang;
  return runRequest(Data, &CompilationModel::compile);
}

_cl_compiler_handle *
cl_compiler_link_program(_cl_compiler_llvm_instance *Instance,
                         cl_compiler_target Target, uint32_t TargetAttributes,
                         const char *Options, uint32_t NumInputs,
                         _cl_compiler_handle *const *Inputs) {
  CompilationModelData Data{Instance ? &Instance->Compiler : nullptr, Target,
                            TargetAttributes, Options};
  Data.NumInputs = NumInputs;
  Data.Inputs = Inputs;
  return runRequest(Data, &CompilationModel::link);
}
