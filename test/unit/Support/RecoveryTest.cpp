#include "Support/Recovery.h"
#include "Support/CapturedErrors.h"
#include "llvm/Support/ErrorHandling.h"
#include "gtest/gtest.h"
#include <langinfo.h>
#include <string>
#include <thread>
#include <vector>

using namespace llvm;

TEST(Recovery, InnerFrameHandsBackToTheEnclosingOne) {
  std::vector<std::string> Seen;
  auto Note = [&] {
    Seen.push_back(sys::Exceptions::get_currthrd_SETJMP_reason());
  };
  bool Outer = sys::runRecoverable(
      [&] {
        EXPECT_FALSE(sys::runRecoverable([] { KCLC_ASSERT(1 == 2); }, Note));
        sys::Exceptions::invoke_LONGJMP(nullptr);
      },
      Note);
  EXPECT_FALSE(Outer);
  EXPECT_EQ(Seen, (std::vector<std::string>{"1 == 2", "Unknown error"}));
  EXPECT_EQ(sys::Exceptions::get_currthrd_SETJMP_buf(), nullptr);
}

TEST(Recovery, ReasonIsCutAndAnErrorInTheCleanUpStillEndsTheFrame) {
  std::string Reason;
  EXPECT_FALSE(sys::runRecoverable(
      [] { LLVMAssert(std::string(300, 'x').c_str(), "", 0); },
      [&] {
        Reason = sys::Exceptions::get_currthrd_SETJMP_reason();
        LLVMAssert(nullptr, "", 0);
      }));
  EXPECT_EQ(Reason, std::string(256, 'x'));
}

TEST(Recovery, EveryThreadHasAFrameAndFatalErrorsUseIt) {
  sys::installFatalErrorHandler();
  std::vector<std::thread> Threads;
  std::atomic<int> Recovered{0};
  for (int I = 0; I < 40; ++I)
    Threads.emplace_back([&] {
      for (int J = 0; J < 50; ++J)
        Recovered += !sys::runRecoverable([] { report_fatal_error("no"); });
    });
  for (std::thread &T : Threads)
    T.join();
  EXPECT_EQ(Recovered, 2000);
}

/// Its object was in a skipped stack frame.
TEST(Recovery, ErrorsEndTheCaptureOfMessages) {
  EXPECT_FALSE(sys::runRecoverable([] {
    const CapturedErrors Captured(nulls());
    KCLC_UNREACHABLE("jumps");
  }));
  EXPECT_EQ(CapturedErrors::getCurrent(), nullptr);
}

TEST(Recovery, CallersLanguageIsHarmless) {
  const auto GetCharacters = [] { return std::string(nl_langinfo(CODESET)); };
  const locale_t Own = newlocale(LC_ALL_MASK, "C.UTF-8", nullptr);
  const locale_t Before = uselocale(Own);
  std::string Inside;
  EXPECT_TRUE(sys::runRecoverable([&] { Inside = GetCharacters(); }));
  EXPECT_FALSE(sys::runRecoverable([] { KCLC_UNREACHABLE("jumps"); }));
  EXPECT_EQ(GetCharacters(), "UTF-8");
  EXPECT_NE(Inside, "UTF-8");
  uselocale(Before);
  freelocale(Own);
}
