#include "Chip/TargetFeatures.h"
#include "Compiler.h"
#include "gtest/gtest.h"
#include <cstdlib>
#include <fstream>
#include <malloc.h>
#include <thread>
#include <unistd.h>
#include <vector>

static constexpr unsigned NumThreads = 8;

static const char *const Source = R"(
float weigh(float4 v) { return dot(v, (float4)(0.5f, 1, 2, N)); }
kernel void k(global float4 *p, local int *count, int n) {
  size_t i = get_global_id(0);
  if (i < n)
    p[i] *= weigh(p[i]) + sqrt(fabs(p[i].x));
  barrier(CLK_LOCAL_MEM_FENCE);
  atomic_add(count, (int)p[i].y);
}
)";

namespace {
/// One chip and pointer width, and the bytes that belong to them.
struct Job {
  cl_compiler_target Target;
  uint32_t Attributes;
  std::string Bitcode, Program;

  Handle compile(Compiler &C) const {
    return C.compile(Source, "-DN=3", Target, Attributes);
  }
  Handle link(Compiler &C, const Handle &Compiled) const {
    return C.link({&Compiled}, "", Target, Attributes);
  }
};
} // namespace

/// Wrong results, over all threads. One compile in \p LinkEvery is linked, too.
static unsigned compileEverywhere(const std::vector<Job> &Jobs, unsigned Rounds,
                                  unsigned LinkEvery) {
  std::vector<std::thread> Threads;
  std::vector<unsigned> Wrong(NumThreads);
  for (unsigned T = 0; T != NumThreads; ++T)
    Threads.emplace_back([&, T] {
      Compiler C;
      for (unsigned I = 0; I != Rounds; ++I) {
        const Job &J = Jobs[(T * 7 + I) % Jobs.size()];
        Handle Compiled = J.compile(C);
        Wrong[T] += store(Compiled) != J.Bitcode;
        if (I % LinkEvery == 0)
          Wrong[T] += store(J.link(C, Compiled)) != J.Program;
      }
    });
  unsigned Sum = 0;
  for (unsigned T = 0; T != NumThreads; ++T) {
    Threads[T].join();
    Sum += Wrong[T];
  }
  return Sum;
}

/// Bytes that the process has in use, without files.
static long getMemory() {
  long Reserved, Used, OfFiles;
  std::ifstream("/proc/self/statm") >> Reserved >> Used >> OfFiles;
  return (Used - OfFiles) * sysconf(_SC_PAGESIZE);
}

/// Expects that the process uses less than \p Limit bytes, without what the
/// library keeps for later requests.
static void expectMemoryBelow(long Limit, Compiler &C) {
  for (unsigned Tries = 0; Tries != 5 && getMemory() >= Limit; ++Tries) {
    // A request that sets options frees all passes and code generators.
    C.link({}, " -llvm -verify-ir=false");
    // Heaps give free memory back after 2 s without requests.
    std::this_thread::sleep_for(std::chrono::seconds(3));
  }
  EXPECT_LT(getMemory(), Limit);
}

TEST(Threads, CompileForDifferentChipsAtOnce) {
  std::vector<Job> Jobs;
  Compiler C;
  for (size_t I = 0; I < getKnownChips().size(); I += 3)
    for (uint32_t Attributes : {CL_COMPILER_TARGET_32, CL_COMPILER_TARGET_64}) {
      Job J{cl_compiler_target(getKnownChips()[I]), Attributes, "", ""};
      Handle Compiled = J.compile(C);
      J.Bitcode = store(Compiled);
      J.Program = store(J.link(C, Compiled));
      ASSERT_GT(J.Bitcode.size(), 24u);
      ASSERT_GT(J.Program.size(), 24u);
      Jobs.push_back(J);
    }
  const long First = getMemory();
  // Every thread leaves something for others, of each kind once.
  EXPECT_EQ(compileEverywhere(Jobs, 400, /*LinkEvery=*/2), 0u);
  const long Before = getMemory();
  const size_t Allocated = mallinfo2().uordblks;
  EXPECT_EQ(compileEverywhere(Jobs, 1000, /*LinkEvery=*/10), 0u);
  EXPECT_LT(mallinfo2().uordblks, Allocated + (1 << 16));
  // Heaps keep 50 MB of free memory, but less after a pause of their threads,
  // which busy processors cause. A leak remains without this memory, too. The
  // sanitizer gives none back.
  if (!__has_feature(address_sanitizer) &&
      std::abs(getMemory() - Before) > 4 << 20)
    expectMemoryBelow(First, C);
}

TEST(Threads, CompileWhileTheProcessExits) {
  const auto Exit = [](unsigned Milliseconds) {
    const Compiler First;
    for (unsigned T = 0; T != NumThreads; ++T)
      std::thread([] {
        for (Compiler C;;) {
          const Handle Compiled = C.compile(Source, "-DN=3");
          C.link({&Compiled}, "");
        }
      }).detach();
    std::this_thread::sleep_for(std::chrono::milliseconds(Milliseconds));
    std::exit(0);
  };
  for (unsigned I = 0; I != 40; ++I)
    EXPECT_EXIT(Exit(I / 2), testing::ExitedWithCode(0), "");
}
