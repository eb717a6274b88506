// Loops that end when two induction variables meet or pass each other, some of them at the edge of
// their type.
#define MEET(T, LOW, HIGH, TEST, STEP)                                                   \
  {                                                                                      \
    uint sum = 0;                                                                        \
    T l = LOW, r = HIGH;                                                                 \
    for (; TEST; STEP)                                                                   \
      sum = sum * 3 + from[l & 63] - from[r & 63];                                       \
    out[place++] = sum + l + 5 * r;                                                      \
  }
#define REPEAT(T, LOW, HIGH, TEST)                                                       \
  {                                                                                      \
    uint sum = 0;                                                                        \
    T l = LOW, r = HIGH;                                                                 \
    do                                                                                   \
      sum = sum * 3 + from[l & 63] - from[r & 63];                                       \
    while (TEST);                                                                        \
    out[place++] = sum + l + 5 * r;                                                      \
  }
kernel void meeting_counters(global uint *out, global const uint *from) {
  const int id = get_global_id(0);
  int place = 20 * id;
  MEET(int, 0, 15, l < r, (l++, r--))
  MEET(int, 0, 14, l <= r, (l++, r--))
  MEET(uint, 3, 12, l < r, (l += 2, r--))
  MEET(int, 0, 15, r > l, (l++, r -= 3))
  MEET(int, 9, 2, l < r, (l++, r--))
  MEET(int, id, id + 7, l < r, (l++, r--))
  MEET(uint, id, id + 9, l <= r, (++l, --r))
  MEET(int, 0, 12, l != r, (l++, r -= 2))
  MEET(int, 0, 20, l + 3 < r, (l++, r--))
  MEET(uchar, 250, 255, l < r, (l++, r--))
  MEET(uchar, 0, 3, l <= r, (l++, r--))
  MEET(char, -128, 127, l < r, (l += 8, r -= 8))
  MEET(int, 0x7ffffff0, 0x7fffffff, l < r, (l++, r--))
  MEET(int, 0, 1, l < r, (l += 5, r -= 5))
  MEET(ulong, 0, 11, l < r, (l++, r--))
  REPEAT(int, 0, 7, ++l < --r)
  REPEAT(int, 5, 5, ++l < --r)
  REPEAT(uint, 1, 1, l++ < r--)
  REPEAT(uint, 0, 0, ++l > --r && l < 3)
  // A private array that is reversed by pointers.
  uint a[12], sum = 0;
  for (int i = 0; i < 12; ++i)
    a[i] = from[i + id];
  for (uint *l = a, *r = a + 11; l < r; ++l, --r) {
    const uint x = *l;
    *l = *r;
    *r = x;
  }
  for (int i = 0; i < 12; ++i)
    sum = sum * 3 + a[i];
  out[place] = sum;
}
