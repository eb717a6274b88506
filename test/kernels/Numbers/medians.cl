// Sorts and medians of integers by several algorithms, which all compute
// elements of the same sorted list.

#define SORT(NAME, T, N, EXCHANGES)                                            \
  static void NAME(global const int *in, T *a) {                               \
    for (int i = 0; i < N; i++)                                                \
      a[i] = in[i];                                                            \
    EXCHANGES                                                                  \
  }
#define EXCHANGE(T, I, J)                                                      \
  if (a[I] > a[J]) {                                                           \
    T x = a[I];                                                                \
    a[I] = a[J];                                                               \
    a[J] = x;                                                                  \
  }

SORT(by_rounds, int, 9, for (int i = 0; i < 8; i++)
     for (int j = 0; j < 8 - i; j++) EXCHANGE(int, j, j + 1))
SORT(by_selection, uchar, 7, for (int i = 0; i < 6; i++)
     for (int j = i + 1; j < 7; j++) EXCHANGE(uchar, i, j))
SORT(in_turn, short, 11, for (int i = 0; i < 11; i++)
     for (int j = i & 1; j < 10; j += 2) EXCHANGE(short, j, j + 1))
// Needs one more round.
SORT(nearly, uint, 6, for (int i = 0; i < 4; i++)
     for (int j = 0; j < 5 - i; j++) EXCHANGE(uint, j, j + 1))

kernel void medians(global const int *in, global int *out) {
  int id = get_global_id(0), a[9];
  uchar b[7];
  short c[11];
  uint d[6];
  in += id * 11;
  out += id * 16;
  by_rounds(in, a);
  by_selection(in, b);
  in_turn(in, c);
  nearly(in, d);
  out[0] = a[4];
  for (int i = 0; i < 7; i++)
    out[1 + i] = b[i];
  out[8] = c[0];
  out[9] = c[5];
  for (int i = 0; i < 6; i++)
    out[10 + i] = d[i];
}
