//===- TrialRun.cpp - Try in a child what may crash or never end ----------===//

#include "Support/TrialRun.h"
#include "Support/ForkedChild.h"
#include "llvm/ADT/StringRef.h"
#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

using namespace llvm;

/// Returns the number of pages in the address space, or 0 without /proc.
static rlim_t getNumPages() {
  // Not by fopen(), whose list of files has a lock.
  const int File = ::open("/proc/self/statm", O_RDONLY | O_CLOEXEC);
  char Text[32];
  const ssize_t Length = ::read(File, Text, sizeof(Text));
  ::close(File);
  StringRef Numbers(Text, std::max(Length, ssize_t(0)));
  uint64_t Pages = 0;
  Numbers.consumeInteger(10, Pages);
  return Pages;
}

static void limitMemory(rlim_t Additional) {
  const rlim_t Pages = getNumPages();
  if (!Pages)
    return;
  rlimit Limit;
  getrlimit(RLIMIT_AS, &Limit);
  Limit.rlim_cur = std::min(Limit.rlim_max,
                            Pages * rlim_t(sysconf(_SC_PAGESIZE)) + Additional);
  setrlimit(RLIMIT_AS, &Limit);
}

bool sys::succeedsInChild(function_ref<bool()> Work, unsigned Seconds) {
  const auto Try = [Work](int Pipe) {
    limitMemory(rlim_t(2) << 30);
    if (Work())
      (void)!::write(Pipe, "", 1);
  };
  const ForkedChild Child(Try, Seconds * 1000);
  switch (Child.getStatus()) {
  case ForkedChild::HasReplied:
    // Not the exit status, which the application's wait() may collect.
    char Byte;
    return Child.read(&Byte, 1);
  case ForkedChild::HasTimedOut:
    return false;
  case ForkedChild::IsStuck:
  case ForkedChild::HasNoPipe:
  case ForkedChild::HasNoProcess:
    return true;
  }
}
