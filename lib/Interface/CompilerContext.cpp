//===- CompilerContext.cpp - Binding an instance to a thread --------------===//

#include "Interface/CompilerContext.h"
#include "Driver/Instance.h"
#include "Support/ForkedChild.h"
#include "Support/Recovery.h"
#include <unistd.h>

using namespace clang;
using namespace llvm;

static thread_local clanglib *BoundInstance = nullptr;

/// A signal handler may fork, and the child go on with the request.
static void keepBoundInstance() {
  if (BoundInstance)
    BoundInstance->Process = ::getpid();
}

__attribute__((constructor)) static void keepBoundInstanceInChildren() {
  sys::atFork<keepBoundInstance>();
}

const char *clang::EnterContext(clanglib *Instance) {
  if (!Instance)
    return "Failed to enter: Null compiler context.\n";
  if (BoundInstance == Instance)
    return "Failed to enter: Thread re-entering the compiler without exiting "
           "it.\n";
  KCLC_ASSERT(!BoundInstance &&
              "Warning: Thread was already assigned a context.\n");
  const pid_t Present = ::getpid();
  pid_t Last = Instance->Process;
  // Where the thread ends in here, the request still leaves what it has
  // entered: the thread is bound before that, and until behind it.
  if (Last != Present)
    BoundInstance = Instance;
  if (Last == Present ||
      !Instance->Process.compare_exchange_strong(Last, Present)) {
    BoundInstance = nullptr;
    return "Failed to enter: Multiple threads entering the same context "
           "simultaneously.\n";
  }
  // A forked child doesn't have the thread that was inside.
  if (Last)
    Instance->abandonAll();
  Instance->Context = std::make_unique<KContext>();
  setOurGlobalContext(Instance->Context.get());
  return nullptr;
}

bool clang::hasEntered(const clanglib *Instance) {
  return Instance && BoundInstance == Instance;
}

const char *clang::LeaveContext(clanglib *Instance) {
  if (!Instance)
    return "Failed to leave: Null compiler context.\n";
  if (BoundInstance != Instance)
    return "Failed to leave: Compiler context conflict, leaving a context that "
           "is not bound.\n";
  Instance->releaseCLRuntime();
  setOurGlobalContext(nullptr);
  Instance->Kept.keepContext(std::move(Instance->Context));
  Instance->Process = 0;
  BoundInstance = nullptr;
  return nullptr;
}

HandlePtr clang::GenerateContextErrorHandle(const char *Message) {
  return makeHandle(CL_COMPILER_HANDLE_COMPILED,
                    generateErrorObject(clanglib::CompileFailure, Message));
}
