// Searches for several values at once, and under conditions: NaNs, zeros of both signs, and equal
// values. The first value may be a NaN, which comparisons never replace.

uint show(float x) { return isnan(x) ? 1 : as_uint(x); }

void lowest_and_highest(global const float *x, global uint *to, int n) {
  float low = x[0], high = x[0];
  int at_low = -1, at_high = -1;
  for (int j = 0; j < n; j++) {
    if (x[j] < low) {
      low = x[j];
      at_low = j;
    } else if (x[j] > high) {
      high = x[j];
      at_high = j;
    }
  }
  to[0] = show(low);
  to[1] = show(high);
  to[2] = at_low;
  to[3] = at_high;
}

// Both limits begin at the wrong end, so that the first values only change one.
void late_highest(global const float *x, global uint *to, int n) {
  float low = INFINITY, high = -INFINITY;
  for (int j = 0; j < n; j++) {
    if (x[j] <= low)
      low = x[j];
    else if (x[j] >= high)
      high = x[j];
  }
  to[0] = show(low);
  to[1] = show(high);
}

void three_best(global const float *x, global uint *to, int n) {
  float a = x[0], b = -INFINITY, c = -INFINITY;
  int at_a = 0, at_b = -1, at_c = -1;
  for (int j = 1; j < n; j++) {
    if (x[j] > a) {
      c = b, b = a, a = x[j];
      at_c = at_b, at_b = at_a, at_a = j;
    } else if (x[j] > b) {
      c = b, b = x[j];
      at_c = at_b, at_b = j;
    } else if (x[j] > c) {
      c = x[j];
      at_c = j;
    }
  }
  to[0] = show(a);
  to[1] = show(b);
  to[2] = show(c);
  to[3] = at_a;
  to[4] = at_b;
  to[5] = at_c;
}

// The second one isn't sorted after the first.
void unsorted(global const float *x, global uint *to, int n) {
  int a = 3, b = -2;
  for (int j = 0; j < n; j++) {
    int v = isnan(x[j]) ? 0 : (int)clamp(x[j], -9.0f, 9.0f);
    if (v < a)
      b = a, a = v;
    else if (v < b)
      b = v;
  }
  to[0] = a;
  to[1] = b;
}

void under_conditions(global const float *x, global const int *ok, global uint *to, int n) {
  float a = x[0], b = 1e30f, c = 1e30f;
  int at_a = -1, at_b = -1, d = INT_MAX, at_d = -1;
  for (int j = 0; j < n; j++) {
    if (x[j] >= a && ok[j] > 1) {
      a = x[j];
      at_a = j;
    }
    if (ok[j]) {
      if (x[j] < b)
        c = b, b = x[j], at_b = j;
      else if (x[j] < c)
        c = x[j];
    }
    int v = isnan(x[j]) || x[j] > 9 ? INT_MAX : x[j] < -9 ? INT_MIN : (int)x[j];
    if (ok[j] != 1 && v <= d) {
      d = v;
      at_d = j;
    }
  }
  to[0] = show(a);
  to[1] = show(b);
  to[2] = show(c);
  to[3] = at_a;
  to[4] = at_b;
  to[5] = d;
  to[6] = at_d;
}

kernel void ranked_values(global uint *to, global const float *from, global const int *ok, int n) {
  const int id = get_global_id(0);
  global const float *x = from + id;
  to += id * 40;
  lowest_and_highest(x, to, n);
  late_highest(x, to + 8, n);
  three_best(x, to + 16, n);
  unsorted(x, to + 24, n);
  under_conditions(x, ok, to + 32, n);
}
