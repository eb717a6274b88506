//===- Sorting.cpp - Sorting without the process's allocator --------------===//
//
// The C library asks that one for memory to sort more than a few objects. A
// child of ours may have inherited its lock closed, and would wait for ever
// (Support/ForkedChild.h).
//
// Equal objects keep their order here. With some C libraries they don't, and
// the same program would come out differently.
//
//===----------------------------------------------------------------------===//

#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/SmallVector.h"
#include <cstring>

using namespace llvm;

/// The linker sends all calls of qsort() here.
extern "C" void __wrap_qsort(void *Start, size_t Count, size_t Size,
                             int (*Compare)(const void *, const void *)) {
  char *Place = static_cast<char *>(Start);
  // As pointers, so that the copy is aligned as any object may be.
  SmallVector<void *, 64> Copy(divideCeil(Count * Size, sizeof(void *)));
  std::memcpy(Copy.data(), Place, Count * Size);
  SmallVector<const char *, 64> Order;
  for (size_t I = 0; I != Count; ++I)
    Order.push_back(reinterpret_cast<const char *>(Copy.data()) + I * Size);
  llvm::stable_sort(
      Order, [&](const char *A, const char *B) { return Compare(A, B) < 0; });
  for (const char *Object : Order) {
    std::memcpy(Place, Object, Size);
    Place += Size;
  }
}
