//===- ForkedChild.cpp - Children that do a part of the work --------------===//

#include "Support/ForkedChild.h"
#include "Support/FaultHandler.h"
#include <csignal>
#include <sys/prctl.h>
#include <unistd.h>

using namespace llvm;

void sys::beginForkedChild(pid_t Parent) {
  FaultHandler::letFaultsEndProcess();
  ::prctl(PR_SET_PDEATHSIG, SIGKILL);
  // It may have ended already; 0 is one outside the child's namespace.
  const pid_t Present = ::getppid();
  if (Present && Present != Parent)
    _exit(0);
}
