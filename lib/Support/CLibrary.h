//===- CLibrary.h - Where C libraries differ --------------------*- C++ -*-===//
//
// AndroidLibrary.cpp has these for Android's, CLibrary.cpp for all others.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_SUPPORT_CLIBRARY_H
#define KCLC_SUPPORT_CLIBRARY_H

#include <sys/types.h>

namespace llvm {
namespace sys {

/// Whether the library can say where the calling thread's stack is.
bool canFindStack();

/// Before the caller waits for other threads with the loader locked: what a
/// thread needs to end is there.
void loadEndOfThreads();

/// As fork() does, but without its handlers. \p Signal says that the child has
/// ended.
pid_t copyProcess(int Signal);

/// While one lives, nobody can cancel the calling thread: it would leave a
/// request that nobody ends.
class CancellingLater {
public:
  CancellingLater();
  ~CancellingLater();
  CancellingLater(const CancellingLater &) = delete;
  CancellingLater &operator=(const CancellingLater &) = delete;

private:
  int Previous = 0;
};

} // namespace sys
} // namespace llvm

#endif // KCLC_SUPPORT_CLIBRARY_H
