#include "Support/ForkedChild.h"
#include "Support/Recovery.h"
#include "gtest/gtest.h"
#include <chrono>
#include <unistd.h>

using namespace llvm;

/// An application may fork while a request runs in a child. Its own children
/// inherit the pipe, so that it stays open when the child ends.
TEST(ForkedChild, EndsWhileAnotherProcessHasItsPipe) {
  using Clock = std::chrono::steady_clock;
  const auto Start = Clock::now();
  for (const size_t Size : {0, 1}) {
    const auto Work = [=](int Pipe) {
      if (!fork()) {
        sleep(5);
        _exit(0);
      }
      (void)!write(Pipe, "a", Size);
    };
    const sys::ForkedChild Child(Work, None);
    char Reply[2];
    EXPECT_FALSE(Child.read(Reply, 2));
  }
  EXPECT_LT(Clock::now() - Start, std::chrono::seconds(3));
}

/// It doesn't continue with the work of its parent.
TEST(ForkedChild, EndsByAnInternalError) {
  int Pipe;
  const auto Fail = [&](int End) {
    Pipe = End;
    KCLC_UNREACHABLE("jumps");
  };
  const auto Run = [&] {
    const sys::ForkedChild Child(Fail, None);
    char Reply;
    EXPECT_FALSE(Child.read(&Reply, 1));
  };
  sys::runRecoverable(Run, [&] {
    (void)!write(Pipe, "a", 1);
    _exit(0);
  });
}
