//===- FaultHandler.cpp - A crash ends a request, never the process -------===//

#include "Support/FaultHandler.h"
#include "Support/Recovery.h"
#include "Support/RequestStack.h"
#include <csignal>
#include <iterator>
#include <mutex>

using namespace llvm;

static constexpr int Signals[] = {SIGSEGV, SIGBUS,  SIGILL,
                                  SIGFPE,  SIGABRT, SIGTRAP};

/// Sanitizers report faults themselves.
#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer) ||     \
    __has_feature(memory_sanitizer)
static constexpr bool IsEnabled = false;
#else
static constexpr bool IsEnabled = true;
#endif

namespace {
/// What the application had installed, as long as any request runs.
struct Installation {
  std::mutex Mutex;
  unsigned Users = 0;
  struct sigaction Previous[std::size(Signals)];
};
} // namespace

/// Has no destructor, since requests may still run while the process exits.
static Installation TheInstallation;
static_assert(std::is_trivially_destructible<Installation>());

static thread_local bool IsRequest = false;

/// Hands a fault that is not ours to whoever would have got it.
static void passOn(int Signal, siginfo_t *Info, void *Context) {
  const auto *Place = std::find(std::begin(Signals), std::end(Signals), Signal);
  const struct sigaction &Previous =
      TheInstallation.Previous[Place - std::begin(Signals)];
  if (Previous.sa_flags & SA_SIGINFO)
    return Previous.sa_sigaction(Signal, Info, Context);
  if (Previous.sa_handler != SIG_DFL && Previous.sa_handler != SIG_IGN)
    return Previous.sa_handler(Signal);
  // The fault comes again, and then has its usual effect.
  sigaction(Signal, &Previous, nullptr);
  if (Info->si_code <= 0)
    raise(Signal);
}

static void onFault(int Signal, siginfo_t *Info, void *Context) {
  if (IsRequest && sys::Exceptions::get_currthrd_SETJMP_buf())
    sys::Exceptions::outOfMemory(
        Signal == SIGSEGV && sys::isBehindRequestStack(Info->si_addr)
            ? sys::TooDeepReason
            : sys::CrashReason);
  passOn(Signal, Info, Context);
}

static void install() {
  std::lock_guard<std::mutex> Lock(TheInstallation.Mutex);
  if (TheInstallation.Users++)
    return;
  struct sigaction Own = {};
  Own.sa_sigaction = onFault;
  // The handler is left by a jump.
  Own.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
  sigemptyset(&Own.sa_mask);
  for (unsigned I = 0; I != std::size(Signals); ++I)
    sigaction(Signals[I], &Own, &TheInstallation.Previous[I]);
}

static void uninstall() {
  std::lock_guard<std::mutex> Lock(TheInstallation.Mutex);
  if (--TheInstallation.Users)
    return;
  for (unsigned I = 0; I != std::size(Signals); ++I) {
    struct sigaction Replaced;
    sigaction(Signals[I], &TheInstallation.Previous[I], &Replaced);
    // The application may have installed another one meanwhile.
    if (!(Replaced.sa_flags & SA_SIGINFO) || Replaced.sa_sigaction != onFault)
      sigaction(Signals[I], &Replaced, nullptr);
  }
}

void sys::FaultHandler::letFaultsEndProcess() {
  for (int Signal : Signals)
    std::signal(Signal, SIG_DFL);
}

sys::FaultHandler::FaultHandler() {
  if (!IsEnabled)
    return;
  stack_t Alternate = {};
  Alternate.ss_sp = Stack;
  Alternate.ss_size = sizeof(Stack);
  sigaltstack(&Alternate, &Callers);
  install();
  IsRequest = true;
}

sys::FaultHandler::~FaultHandler() {
  if (!IsEnabled)
    return;
  IsRequest = false;
  uninstall();
  sigaltstack(&Callers, nullptr);
}
