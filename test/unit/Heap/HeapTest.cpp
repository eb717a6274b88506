/*
 * Checks that the request heap, even with its scope active, returns null for each requested size
 * and disowns a block from malloc.
 */
#include "Support/RequestHeap.h"
#include "gtest/gtest.h"
#include <cstdlib>

using namespace llvm;

TEST(Heap, LeavesHighAddressesToTheProcess) {
  const sys::RequestHeapScope Scope;
  for (const size_t Size : {size_t(1), size_t(1) << 12, size_t(1) << 26})
    EXPECT_EQ(sys::allocateInRequestHeap(Size), nullptr) << Size;
  void *const Foreign = std::malloc(100);
  // Some allocators put a tag into the highest byte.
  for (const uint64_t Tag : {0x00, 0xb4, 0xff}) {
    // The pointer is never dereferenced through this value; free gets the original.
    void *const Tagged =
        reinterpret_cast<void *>(uintptr_t(Foreign) | Tag << 56);
    EXPECT_FALSE(sys::keepFreeBlock(Tagged));
    EXPECT_FALSE(sys::freeInRequestHeap(Tagged));
    EXPECT_EQ(sys::getRequestHeapBlockSize(Tagged), 0u);
  }
  std::free(Foreign);
}
