// Ranges that end at the smaller one of two limits, also near the largest value: each counts its
// iterations and adds up what it loads.
#define PIECE(T, SIZE)                                                                   \
  {                                                                                      \
    const T begin = ends[2 * id], end = ends[2 * id + 1],                                \
            last = min(end, (T)(begin + (SIZE)));                                        \
    uint sum = 0, turns = 0;                                                             \
    for (T i = begin; i < last; ++i, ++turns)                                            \
      sum = sum * 3 + numbers[(uint)i & 63];                                             \
    *out++ = sum;                                                                        \
    *out++ = turns;                                                                      \
  }
kernel void pieces(global uint *out, global const uint *ends, global const uint *numbers,
                   int size) {
  const int id = get_global_id(0);
  out += id * 12;
  PIECE(uint, 1)
  PIECE(uint, 4)
  PIECE(uint, size)
  PIECE(int, 1)
  PIECE(int, 4)
  PIECE(int, size)
}
