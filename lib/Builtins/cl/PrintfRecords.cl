//===- PrintfRecords.cl - Write printf records for old code ---------------===//
//
// The buffer begins with three words: its capacity, the number of bytes in use,
// and whether a record didn't fit. The records follow. Each function writes a
// value at an offset, and returns the offset of the next value; -1 if the
// record didn't fit.
//
//===----------------------------------------------------------------------===//

#include "Library.h"

enum { Capacity, InUse, IsFull, HeadWords };

int _printf_acquire_buffer(global char *buffer, int size) {
  volatile global uint *head = (volatile global uint *)buffer;
  if (!buffer || head[IsFull])
    return -1;
  const uint offset = atomic_add(&head[InUse], (uint)size);
  if (head[Capacity] >= offset + size + 16)
    return offset;
  head[IsFull] = 1;
  return -1;
}

/// Values aren't aligned in the buffer.
#define WRITE(TYPE)                                                            \
  int _printf_write_##TYPE##_value(global char *buffer, int offset,            \
                                   TYPE value) {                               \
    if (offset < 0)                                                            \
      return offset;                                                           \
    _Pragma("nounroll") for (uint i = 0; i != sizeof(value); ++i)              \
      buffer[4 * HeadWords + offset + i] = ((private char *)&value)[i];        \
    return offset + sizeof(value);                                             \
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
