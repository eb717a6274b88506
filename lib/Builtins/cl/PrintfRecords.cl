//===- PrintfRecords.cl - What old code prints by itself ------------------===//
//
// A record takes its place behind three words of the buffer: its capacity, the
// bytes in use, and whether any record found no room. Each value is told where
// it goes, and tells the next one; -1 is nowhere.
//
//===----------------------------------------------------------------------===//

#include "Library.h"

enum { Capacity, InUse, IsFull, HeadWords };

int _printf_acquire_buffer(global char *buffer, int size) {
  volatile global uint *head = (volatile global uint *)buffer;
  if (!buffer || head[IsFull])
    return -1;
  const uint place = atomic_add(&head[InUse], (uint)size);
  if (head[Capacity] >= place + size + 16)
    return place;
  head[IsFull] = 1;
  return -1;
}

/// Values need not be aligned there.
#define WRITE(TYPE)                                                            \
  int _printf_write_##TYPE##_value(global char *buffer, int place,             \
                                   TYPE value) {                               \
    if (place < 0)                                                             \
      return place;                                                            \
    _Pragma("nounroll") for (uint i = 0; i != sizeof(value); ++i)              \
      buffer[4 * HeadWords + place + i] = ((private char *)&value)[i];         \
    return place + sizeof(value);                                              \
  }
#define WRITE_ALL(TYPE)                                                        \
  WRITE(TYPE)                                                                  \
  WRITE(TYPE##2) WRITE(TYPE##3) WRITE(TYPE##4) WRITE(TYPE##8) WRITE(TYPE##16)

WRITE_ALL(char)
WRITE_ALL(short)
WRITE_ALL(int)
WRITE_ALL(long)
WRITE_ALL(half)
WRITE_ALL(float)
