//===- LargePages.h - Memory that the system maps in large pages *- C++ -*-===//

#ifndef KCLC_SUPPORT_LARGEPAGES_H
#define KCLC_SUPPORT_LARGEPAGES_H

#include <cstddef>
#include <cstdint>
#include <sys/mman.h>

namespace llvm {
namespace sys {

/// New memory at a multiple of \p Alignment, a power of two; null without any.
/// Where large pages are turned off, it has small ones.
inline char *mapLargePages(size_t Size, size_t Alignment) {
  void *Start = mmap(nullptr, Size + Alignment, PROT_READ | PROT_WRITE,
                     MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (Start == MAP_FAILED)
    return nullptr;
  char *const First = static_cast<char *>(Start);
  char *const Place = First + (-uintptr_t(First) & (Alignment - 1));
  if (Place != First)
    munmap(First, Place - First);
  munmap(Place + Size, First + Alignment - Place);
  madvise(Place, Size, MADV_HUGEPAGE);
  return Place;
}

} // namespace sys
} // namespace llvm

#endif // KCLC_SUPPORT_LARGEPAGES_H
