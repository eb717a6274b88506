// Loops whose body is skipped in the first or last iterations, or in all.
#define SIZE 24

int window(global const int *in, int x, int width, int radius) {
  int sum = 0;
  for (int k = -radius; k <= radius; ++k) {
    int p = x + k;
    if (p >= 0 && p < width)
      sum = sum * 3 + in[p] * k;
  }
  return sum;
}

// The comparison with the width is strict, and the first value a constant.
int convolution(global const int *in, int x, int width, int taps) {
  int sum = 0;
  for (int t = 0; t < taps; t++)
    if (x - t >= 0)
      if (x - t < width)
        sum = sum * 5 + in[x - t] + t;
  return sum;
}

// Uses the last value of the second counter.
int pairs(global const int *in, int x, int width, int taps) {
  int sum = 0, skipped = 0, t = 0;
  while (t < taps) {
    int p = x - 2 * t;
    t++;
    if (p < 0) {
      skipped++;
      continue;
    }
    sum += in[p] * t;
  }
  return sum * 100 + skipped;
}

// The second counter moves in skipped iterations, too.
int weights(global const int *in, int x, int first, int last) {
  int sum = 0, weight = 7;
  for (int i = first; i < last; i++, weight += 3)
    if (i >= x)
      sum += in[i & 15] * weight;
  return sum;
}

// The limits are at the ends of the range of integers.
int extremes(int x, int first, int last, int limit) {
  unsigned sum = 0;
  for (int i = first; i < last; i++)
    if (i > limit && i - first < x)
      sum += i;
  return sum;
}

// The limit is different in each iteration.
int limits(global const int *in, int x) {
  int sum = 0;
  for (int i = 0; i < in[i]; i++)
    if (i >= x)
      sum += in[i];
  return sum;
}

int area(global const int *in, int x, int y, int width, int radius) {
  int sum = 0, count = 0;
  for (int j = -radius; j <= radius; j++)
    for (int i = -radius; i <= radius; i++)
      if (y + j >= 0 && x + i >= 0 && y + j < 4 && x + i < width) {
        sum += in[(y + j) * 4 + x + i] * (i + 2 * j);
        count++;
      }
  return sum * 64 + count;
}

// The guard also depends on an element, and the condition changes repeatedly.
int elements(global const int *in, int x, int taps) {
  int sum = 0;
  for (int t = 0; t < taps; t++)
    if (t <= x && in[t & 15] > 5 && (t & 3) != 1)
      sum += t * 10 + in[t & 15];
  return sum;
}

kernel void ranges_of_guards(global const int *in, global const int *sizes, global int *out) {
  int id = get_global_id(0);
  global int *row = out + id * SIZE;
  for (int s = 0; s < 3; s++) {
    int width = sizes[s * 2], length = sizes[s * 2 + 1];
    *row++ = window(in, id, width, length);
    *row++ = convolution(in, id, width, length);
    *row++ = pairs(in, id, width, length);
    *row++ = weights(in, id, width - 10, length);
    *row++ = area(in, id & 3, id >> 2, width & 3, length);
    *row++ = elements(in, id, length);
  }
  int least = sizes[6], most = sizes[7];
  *row++ = extremes(id, least, least + 9, least);
  *row++ = extremes(id, least, least + 9, most);
  *row++ = extremes(id, most - 9, most, least);
  *row++ = extremes(id, most - 9, most, most - 4);
  *row++ = extremes(id, most - 9, most, most);
  *row++ = extremes(id, 5, 2, 3) + limits(in, id);
}
