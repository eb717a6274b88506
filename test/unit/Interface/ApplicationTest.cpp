// What applications do with their threads while one of them compiles.
#include "Compiler.h"
#include "gtest/gtest.h"
#include <atomic>
#include <csignal>
#include <mutex>
#include <pthread.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

/// Long enough for a thread of its own.
static std::string makeLongSource() {
  std::string Source = "kernel void k(global int *p) { int x = p[0];\n";
  for (int I = 0; I != 800; ++I)
    Source += "x = x * p[x & 15] + " + std::to_string(I) + ";\n";
  return Source + "p[0] = x; }";
}

/// Compiles a short and a long program.
static void compileBoth(Compiler &C) {
  EXPECT_EQ(logOf(C.compile(Kernel)), "Pass");
  static const std::string Long = makeLongSource();
  EXPECT_EQ(logOf(C.compile(Long.c_str())), "Pass");
}

/// They stop a thread by a signal, and read its stack from there on.
TEST(Application, CollectorsFindEachThreadOnItsOwnStack) {
  static std::atomic<uintptr_t> Start, End;
  static std::atomic<unsigned> NumStops, NumElsewhere;
  struct sigaction Stop = {}, Former;
  Stop.sa_flags = SA_RESTART;
  Stop.sa_handler = [](int) {
    const auto Here = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
    ++NumStops;
    NumElsewhere += Here < Start || Here >= End;
  };
  sigaction(SIGUSR2, &Stop, &Former);
  std::atomic<bool> IsReady{false}, IsDone{false};
  std::thread Thread([&] {
    pthread_attr_t Attributes;
    void *Place;
    size_t Size;
    pthread_getattr_np(pthread_self(), &Attributes);
    pthread_attr_getstack(&Attributes, &Place, &Size);
    pthread_attr_destroy(&Attributes);
    Start = reinterpret_cast<uintptr_t>(Place);
    End = Start + Size;
    IsReady = true;
    Compiler C;
    for (int Round = 0; Round != 5; ++Round)
      compileBoth(C);
    IsDone = true;
  });
  while (!IsReady)
    std::this_thread::yield();
  while (!IsDone) {
    pthread_kill(Thread.native_handle(), SIGUSR2);
    usleep(500);
  }
  Thread.join();
  sigaction(SIGUSR2, &Former, nullptr);
  EXPECT_GT(NumStops, 10u);
  EXPECT_EQ(NumElsewhere, 0u);
}

/// Some block the signal of abort() in all threads, and one waits for it.
TEST(Application, SignalsReachWhoeverWaitsForThem) {
  const auto Run = [] {
    sigset_t Abort;
    sigemptyset(&Abort);
    sigaddset(&Abort, SIGABRT);
    pthread_sigmask(SIG_BLOCK, &Abort, nullptr);
    std::thread([] {
      for (Compiler C;;)
        compileBoth(C);
    }).detach();
    for (int Round = 0; Round != 50; ++Round) {
      usleep(2000);
      kill(getpid(), SIGABRT);
      const timespec Limit = {20, 0};
      if (sigtimedwait(&Abort, nullptr, &Limit) != SIGABRT)
        _exit(1);
    }
    _exit(testing::Test::HasFailure());
  };
  EXPECT_EXIT(Run(), testing::ExitedWithCode(0), "");
}

/// They inherit what other threads were about to set up.
TEST(Application, ChildrenCompileThatComeDuringTheFirstRequest) {
  testing::FLAGS_gtest_death_test_style = "threadsafe";
  const auto Fork = [](useconds_t Time) {
    for (int T = 0; T != 2; ++T)
      std::thread([] {
        for (Compiler C;;)
          C.compile(Kernel);
      }).detach();
    usleep(Time);
    const pid_t Child = fork();
    if (Child == 0) {
      alarm(60);
      EXPECT_EQ(logOf(Compiler().compile(Kernel)), "Pass");
      _exit(testing::Test::HasFailure());
    }
    int Status = 1;
    waitpid(Child, &Status, 0);
    _exit(Status != 0);
  };
  const auto Run = [&] {
    for (useconds_t Time = 0; Time != 10000; Time += 1000) {
      const pid_t Parent = fork();
      if (Parent == 0)
        Fork(Time);
      int Status = 1;
      waitpid(Parent, &Status, 0);
      EXPECT_EQ(Status, 0) << Time;
    }
    std::exit(testing::Test::HasFailure());
  };
  EXPECT_EXIT(Run(), testing::ExitedWithCode(0), "");
}

/// Also while its threads are about to set up what all requests share.
TEST(Application, ProcessesMayExitDuringTheFirstRequest) {
  testing::FLAGS_gtest_death_test_style = "threadsafe";
  const auto Run = [] {
    for (useconds_t Time = 0; Time != 3000; Time += 30) {
      const pid_t Child = fork();
      if (Child == 0) {
        alarm(20);
        std::thread([] {
          for (Compiler C;;)
            C.compile(Kernel);
        }).detach();
        usleep(Time);
        std::exit(0);
      }
      int Status = 1;
      waitpid(Child, &Status, 0);
      if (Status)
        _exit(1);
    }
    _exit(0);
  };
  EXPECT_EXIT(Run(), testing::ExitedWithCode(0), "");
}

/// A runtime's, which it also takes around forks, to have it whole in children.
static std::mutex RequestLock;

/// Some requests need a child of their own.
TEST(Application, MayLockItsRequestsAndItsForks) {
  const auto Run = [] {
    alarm(60);
    const auto Unlock = [] { RequestLock.unlock(); };
    pthread_atfork([] { RequestLock.lock(); }, Unlock, Unlock);
    const std::lock_guard<std::mutex> Lock(RequestLock);
    Compiler C;
    const Handle Compiled = C.compile(Kernel, "-DN=1 -kstr-fork-compilation");
    EXPECT_EQ(logOf(Compiled), "Pass");
    // Another compiler's bitcode, which has no checksum: its block is unknown.
    std::string Bytes = store(Compiled);
    constexpr size_t Trailer = 8, Checksum = 16;
    Bytes[Bytes.size() - Trailer - Checksum] ^= 4;
    const Handle Foreign = load(Bytes);
    EXPECT_EQ(logOf(C.link({&Foreign}, "")), "Pass");
    _exit(testing::Test::HasFailure());
  };
  EXPECT_EXIT(Run(), testing::ExitedWithCode(0), "");
}
