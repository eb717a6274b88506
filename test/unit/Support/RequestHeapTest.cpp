#include "Support/RequestHeap.h"
#include "gtest/gtest.h"
#include <cstdlib>
#include <cstring>

using namespace llvm;

/// Frees a block and writes into it, as programs do that then crash.
static void breakHeap() {
  void *const Block = sys::allocateInRequestHeap(40);
  sys::freeInRequestHeap(Block);
  std::memset(Block, 0x41, 40);
}

static void useHeap() {
  for (int I = 0; I != 2; ++I)
    std::memset(sys::allocateInRequestHeap(40), 0, 40);
}

TEST(RequestHeap, NobodyMeetsAHeapThatACrashHasBroken) {
  {
    const sys::RequestHeapScope Scope;
    // The sanitizer keeps memory of its own.
    if (!sys::allocateInRequestHeap(1))
      GTEST_SKIP();
    breakHeap();
    sys::abandonRequestHeap();
    useHeap();
  }
  sys::trimRequestHeaps();
  const sys::RequestHeapScope Scope;
  useHeap();
}

/// No request can reuse what the application frees in a broken heap.
TEST(RequestHeap, OthersKeepTheirPagesAfterACrash) {
  constexpr size_t Size = 64 << 10;
  void *Result;
  {
    const sys::RequestHeapScope Scope;
    Result = sys::allocateInRequestHeap(2 << 20);
    if (!Result)
      GTEST_SKIP();
    sys::abandonRequestHeap();
    void *const Block = sys::allocateInRequestHeap(Size);
    std::memset(Block, 1, Size);
    sys::freeInRequestHeap(Block);
  }
  sys::freeInRequestHeap(Result);
  sys::collectFreedMemory();
  const sys::RequestHeapScope Scope;
  // New pages would be zero.
  EXPECT_EQ(static_cast<char *>(sys::allocateInRequestHeap(Size))[Size / 2], 1);
}

/// Some allocators put a tag into the highest byte of an address.
TEST(RequestHeap, LeavesTaggedAddressesToOtherAllocators) {
  const sys::RequestHeapScope Scope;
  void *const Foreign = std::malloc(100);
  for (const uint64_t Tag : {0x00, 0xb4, 0xff}) {
    void *const Tagged =
        reinterpret_cast<void *>(uintptr_t(Foreign) | Tag << 56);
    EXPECT_FALSE(sys::keepFreeBlock(Tagged));
    EXPECT_FALSE(sys::freeInRequestHeap(Tagged));
    EXPECT_EQ(sys::getRequestHeapBlockSize(Tagged), 0u);
  }
  std::free(Foreign);
}
