/*
 * Defines memchr as a byte loop that, while a function is armed, counts its calls down and runs
 * that function once the given number of searches has passed.
 */
#include "Interruption.h"
#include <atomic>
#include <cstddef>

static std::atomic<long> NumLeft{0};
static std::atomic<void (*)()> Interruption{nullptr};

void interruptAfter(long NumSearches, void (*What)()) {
  NumLeft = NumSearches;
  Interruption = What;
}

bool isInterruptionLeft() { return Interruption; }

/// The C library declares it in another way for C++.
extern "C" void *search(const void *Place, int Letter,
                        size_t Size) __asm__("memchr");

void *search(const void *Place, int Letter, size_t Size) {
  // With 2, two searches pass and the third calls it. It is cleared before the call, so that its
  // own searches don't start it again.
  if (Interruption && NumLeft-- == 0)
    if (void (*const What)() = Interruption.exchange(nullptr))
      What();
  // Volatile keeps the compiler from turning the loop into a call of memchr, which would be this
  // function again.
  const auto *Next = static_cast<const volatile unsigned char *>(Place);
  for (; Size; --Size, ++Next)
    if (*Next == static_cast<unsigned char>(Letter))
      return const_cast<unsigned char *>(Next);
  return nullptr;
}
