// Private arrays whose indexes are selected among a few constants, once loops are unrolled: the elements move to
// registers, and selects replace the accesses.
int pivots(global const int *a, int n, int *order) {
  int m[4][4], sign = 1;
  for (int r = 0; r < 4; ++r) {
    order[r] = r;
    for (int c = 0; c < 4; ++c)
      m[r][c] = a[r * 4 + c];
  }
  for (int c = 0; c < 4; ++c) {
    int p = c;
    for (int r = c + 1; r < 4; ++r)
      if (abs(m[r][c]) > abs(m[p][c]))
        p = r;
    if (p != c) {
      for (int k = 0; k < 4; ++k) {
        int t = m[c][k];
        m[c][k] = m[p][k];
        m[p][k] = t;
      }
      int t = order[c];
      order[c] = order[p];
      order[p] = t;
      sign = -sign;
    }
    for (int r = c + 1; r < 4; ++r)
      for (int k = 3; k >= c; --k)
        m[r][k] = (m[r][k] * 3 - m[c][k] * (m[r][c] & 3)) % 1024;
  }
  return sign * m[3][3] + m[2][3] * 1024;
}

kernel void selected_indexes(global int *out, global const int *a, int n) {
  const int id = get_global_id(0);
  global int *to = out + id * 32;

  // Selection sort.
  int v[7];
  for (int i = 0; i < 7; ++i)
    v[i] = a[id * 7 + i];
  for (int i = 0; i < 6; ++i) {
    int m = i;
    for (int j = i + 1; j < 7; ++j)
      if (v[j] < v[m])
        m = j;
    int t = v[i];
    v[i] = v[m];
    v[m] = t;
  }
  for (int i = 0; i < 7; ++i)
    to[i] = v[i];

  // Elimination with the largest pivot. The order of the rows indexes another array.
  int order[4], weights[4] = {a[id], a[id + 1], a[id + 2], a[id + 3]};
  to[7] = pivots(a + id, n, order);
  for (int r = 0; r < 4; ++r)
    to[8 + r] = weights[order[r]] + order[r] * 1000;

  // Sorts the indexes, not the elements.
  uchar rank[5] = {0, 1, 2, 3, 4};
  short key[5];
  for (int i = 0; i < 5; ++i)
    key[i] = a[id + i * 3];
  for (int i = 0; i < 4; ++i)
    for (int j = i + 1; j < 5; ++j)
      if (key[rank[j]] > key[rank[i]]) {
        uchar t = rank[i];
        rank[i] = rank[j];
        rank[j] = t;
      }
  for (int i = 0; i < 5; ++i)
    to[12 + i] = rank[i];

  // Unknown indexes of short arrays, in a loop that remains, and after it. The arrays begin anew in each iteration.
  int sum = 0, last = 0;
  for (int i = 0; i < n; ++i) {
    int c[3] = {a[i], a[i + 1], a[i + 2]}, two[2];
    two[a[i] > 0] = i;
    two[a[i] <= 0] = -i;
    sum += c[(uint)a[i + id] % 3] * two[i & 1];
    c[(a[i] & 7) % 3] = 7;
    last = c[1];
  }
  to[17] = sum;
  to[18] = last;

  // An element beside the selected one, of vectors and of a structure.
  float2 p[4];
  struct { int x; short y; } s[4];
  int at = 0;
  for (int i = 0; i < 4; ++i) {
    p[i] = (float2)(a[id + i], i);
    s[i].x = a[i];
    s[i].y = a[id + i] * 2;
    at = s[i].y > s[at].y ? i : at;
  }
  if (at < 3)
    p[at + 1].y += 8;
  s[at].x = n;
  to[19] = p[at].x + p[3 - at].y * 100;
  to[20] = s[0].x + s[1].x * 3 + s[2].x * 5 + s[3].x * 7;

  // Bytes of a selected word.
  uint words[3] = {a[id], a[id + 1] * 77777, a[id + 2] * 99999};
  int w = a[id] > a[id + 1] ? 1 : 0;
  w = a[id + 2] > a[id + w] ? 2 : w;
  to[21] = ((uchar *)&words[w])[1];

  // A longer sort, which only compares some of the elements.
  int z[15], check = 0;
  for (int i = 0; i < 15; ++i)
    z[i] = a[id + i];
  for (int i = 0; i < 14; ++i) {
    int m = i;
    for (int j = i + 1; j < 15; ++j)
      if ((z[j] & 3) && z[j] > z[m])
        m = j;
    int t = z[m];
    z[m] = z[i];
    z[i] = t;
  }
  for (int i = 0; i < 15; ++i)
    check = check * 3 + z[i];
  to[22] = check;
}
