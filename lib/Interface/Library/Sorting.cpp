//===- Sorting.cpp - Replace qsort() with a stable sort -------------------===//
//
// The C library's qsort() allocates memory for more than a few objects. In a
// forked child, the allocator may still be locked by a thread of the parent
// (Support/ForkedChild.h).
//
// Here, equal objects keep their order. With some C libraries they don't, so
// that the same program would compile differently.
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
  // As pointers, which aligns the copy for any object.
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
