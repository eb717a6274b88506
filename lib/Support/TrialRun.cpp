//===- TrialRun.cpp - Trying what may crash in a child process ------------===//

#include "Support/TrialRun.h"
#include "Support/ForkedChild.h"
#include "Support/Recovery.h"
#include "llvm/Support/Errno.h"
#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace llvm;

/// What this process has reserved counts, too.
static void limitMemory(rlim_t Additional) {
  long Pages = 0;
  if (std::FILE *File = std::fopen("/proc/self/statm", "r")) {
    if (std::fscanf(File, "%ld", &Pages) != 1)
      Pages = 0;
    std::fclose(File);
  }
  if (!Pages)
    return;
  rlimit Limit;
  getrlimit(RLIMIT_AS, &Limit);
  Limit.rlim_cur = std::min(Limit.rlim_max,
                            Pages * rlim_t(sysconf(_SC_PAGESIZE)) + Additional);
  setrlimit(RLIMIT_AS, &Limit);
}

[[noreturn]] static void runChild(function_ref<bool()> Work, unsigned Seconds,
                                  int Reply) {
  std::signal(SIGALRM, SIG_DFL);
  sigset_t Alarm;
  sigemptyset(&Alarm);
  sigaddset(&Alarm, SIGALRM);
  pthread_sigmask(SIG_UNBLOCK, &Alarm, nullptr);
  alarm(Seconds);
  limitMemory(rlim_t(2) << 30);
  sys::runRecoverable([&] {
    if (Work())
      (void)!::write(Reply, "", 1);
  });
  _exit(0);
}

bool sys::succeedsInChild(function_ref<bool()> Work, unsigned Seconds) {
  int Ends[2];
  if (::pipe2(Ends, O_CLOEXEC))
    return true;
  const pid_t Parent = ::getpid(), Child = ::fork();
  if (Child == 0) {
    beginForkedChild(Parent);
    runChild(Work, Seconds, Ends[1]);
  }
  ::close(Ends[1]);
  // Not its exit status, which the application may collect.
  char Reply;
  const bool Good =
      Child < 0 || RetryAfterSignal(-1, ::read, Ends[0], &Reply, 1) == 1;
  ::close(Ends[0]);
  if (Child > 0)
    RetryAfterSignal(-1, ::waitpid, Child, nullptr, 0);
  return Good;
}
