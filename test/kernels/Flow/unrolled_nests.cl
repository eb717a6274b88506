// Loop nests over private arrays whose trip counts follow from outer loops,
// from tables, or from counters that several loops change, and that end early.

static void swap(int *a, int i, int j) {
  int x = a[i];
  a[i] = a[j];
  a[j] = x;
}

// Exchanges elements at indexes with reversed bits.
static void reverse_bits(int *a) {
  for (int i = 1, j = 0; i < 8; i++) {
    int bit = 4;
    for (; j & bit; bit >>= 1)
      j ^= bit;
    j ^= bit;
    if (i < j)
      swap(a, i, j);
  }
}

static void sum_prefixes(int *a) {
  for (int step = 1; step < 8; step <<= 1)
    for (int i = 7; i >= step; i--)
      a[i] += a[i - step];
}

static void sort_by_gaps(int *a) {
  const int gaps[3] = {5, 3, 1};
  for (int g = 0; g < 3; g++)
    for (int i = gaps[g]; i < 8; i++)
      for (int k = i; k >= gaps[g] && a[k - gaps[g]] > a[k]; k -= gaps[g])
        swap(a, k, k - gaps[g]);
}

// Returns the number of rounds until nothing changes.
static int sort_by_rounds(int *a) {
  bool swapped = true;
  int rounds = 0;
  for (; rounds < 7 && swapped; rounds++) {
    swapped = false;
    for (int i = 0; i < 7 - rounds; i++)
      if (a[i] > a[i + 1]) {
        swap(a, i, i + 1);
        swapped = true;
      }
  }
  return rounds;
}

kernel void unrolled_nests(global const int *in, global int *out) {
  int id = get_global_id(0), a[8], n = 0;
  for (int i = 0; i < 2; i++)
    for (int j = 0; j < 4; j++)
      a[n++] = in[id * 8 + j * 2 + i];
  out += id * 8;
  // The results before an early end stay.
  for (int i = 0; i < 8; i++)
    for (int j = i + 1; j < 8; j++) {
      if (a[i] + a[j] == 20) {
        out[6] = i;
        out[7] = j;
        return;
      }
      out[i & 3]++;
    }
  reverse_bits(a);
  out[4] = a[1] * 100 + a[4];
  sort_by_gaps(a);
  sum_prefixes(a);
  out[5] = a[3] * 1000 + a[7];
  a[5] = -a[5];
  out[6] = sort_by_rounds(a);
  out[7] = a[2];
}
