// Searches that load the selected element again, or compute something from it: the result of an earlier load replaces
// that, unless the element may have changed or the first iteration doesn't load it.
typedef struct { int key, x, y; } Entry;

kernel void selected_elements(global int *out, global int *a, global const float *b, global const Entry *e,
                              local int *shared, int n) {
  const int id = get_global_id(0);
  global int *to = out + id * 16;

  // The nearest point: a distance is carried. Equal ones keep the first.
  int near = 0;
  for (int i = 1; i < n; ++i)
    if (abs(e[i].x - id) + abs(e[i].y) < abs(e[near].x - id) + abs(e[near].y))
      near = i;
  to[0] = near;

  // The second index takes over the first one.
  int most = 0, second = 1;
  for (int i = 0; i < n; ++i)
    if (a[i + id] > a[most + id])
      second = most, most = i;
    else if (a[i + id] > a[second + id] && i != most)
      second = i;
  to[1] = most * 1000 + second;

  // Comparisons with NaN are false: where the first element is one, no other is less.
  int least = id & 3;
  for (int i = 0; i < n; ++i)
    if (b[i] < b[least])
      least = i;
  to[2] = least;

  // The first index is outside of the array, until the loop sets it.
  int valid = -1000000000;
  for (int i = 0; i < n; ++i)
    if (e[i].key % 3 == id % 4 && (valid < 0 || e[i].key > e[valid].key))
      valid = i;
  to[3] = valid;

  // Pointers instead of indexes, and a loop that ends early.
  global int *low = a + id;
  for (global int *p = low; p != a + id + n && *low != -7; ++p)
    if (*p < *low)
      low = p;
  to[4] = low - a;

  // The index goes back to a constant.
  int reset = 0;
  for (int i = 0; i < n; ++i)
    if (a[i] == 3)
      reset = 0;
    else if (a[i] > a[reset])
      reset = i;
  to[5] = reset;

  // The larger of two elements, after a store to one that may be the same.
  const int i = e[id].key & 15, j = e[id].x & 15;
  global int *own = a + 128 + id * 16;
  const bool isLess = own[i] < own[j];
  own[(i + j) / 2] = id;
  to[6] = isLess ? own[i] : own[j];
  to[7] = own[i] > own[j] ? own[i] : own[j];

  // All work-items write the elements that others select in the next iteration.
  const int t = get_local_id(0);
  shared[t] = a[id] ^ t;
  barrier(CLK_LOCAL_MEM_FENCE);
  int best = t;
  for (int s = 1; s < 16; s *= 2) {
    best = shared[t ^ s] > shared[best] ? t ^ s : best;
    barrier(CLK_LOCAL_MEM_FENCE);
    shared[t] += shared[t] % 5 * s;
    barrier(CLK_LOCAL_MEM_FENCE);
  }
  to[8] = best;

  // Indexes of other widths.
  uchar narrow = 250;
  short wide = 0;
  for (int k = 0; k < n; ++k) {
    if (e[(uchar)(k + 240)].key < e[narrow].key)
      narrow = k + 240;
    if (e[k].y >= e[wide].y)
      wide = k;
  }
  to[9] = narrow * 1000 + wide;

  // The row and the column of the largest element, and a narrow index that doesn't wrap.
  int row = 0, column = 0;
  for (int r = 0; r < 6; ++r)
    for (int c = 0; c < n / 6; ++c)
      if (a[id + r * 8 + c] > a[id + row * 8 + column])
        row = r, column = c;
  to[10] = row * 100 + column;
  uchar colour = 0;
  for (int k = 0; k < 200; ++k)
    if (abs(e[k].x - 10 * id) < abs(e[colour].x - 10 * id))
      colour = k;
  to[11] = colour;

  // Only one of two indexes that change together goes on, and they change places.
  int left = 0, right = n;
  for (int k = 0; k < n; ++k) {
    const bool isMore = a[left + id] > a[right];
    const int other = isMore ? right : left + 1;
    right = isMore ? left : right;
    left = other & 63;
  }
  to[12] = left * 100 + right;

  // The element itself, after a loop that some work-items skip.
  int top = 0;
  for (int k = 1; k < id - 4; ++k)
    if (a[k * 2] > a[top * 2])
      top = k;
  to[13] = a[top * 2];
}
