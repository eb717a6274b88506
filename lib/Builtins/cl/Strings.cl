//===- Strings.cl - String functions of the C library ---------------------===//
//
// Clang emits calls of these for __builtin_memcmp and similar functions, unless
// it can fold them.
//
//===----------------------------------------------------------------------===//

#include "Library.h"

/// Sizes have 64 bits in 32-bit programs, too.
int __c_memcmp(const uchar *a, const uchar *b, ulong count) {
  const size_t end = count;
  for (size_t i = 0; i != end; ++i)
    if (a[i] != b[i])
      return a[i] - b[i];
  return 0;
}

int __c_strncmp(const uchar *a, const uchar *b, ulong count) {
  const size_t end = count;
  for (size_t i = 0; i != end; ++i)
    if (a[i] != b[i] || !a[i])
      return a[i] - b[i];
  return 0;
}

int __c_strcmp(const uchar *a, const uchar *b) {
  return __c_strncmp(a, b, -1);
}

ulong __c_strlen(const uchar *text) {
  size_t count = 0;
  while (text[count])
    ++count;
  return count;
}

const uchar *__c_memchr(const uchar *text, ulong value, ulong count) {
  const size_t end = count;
  for (size_t i = 0; i != end; ++i)
    if (text[i] == (uchar)value)
      return text + i;
  return 0;
}
