// Running minima and maxima that start with the data, sums of absolute differences and limits
// before conversions, written with comparisons: NaNs and zeros of both signs.

// 1000 for a NaN; -500 and 500 for zeros.
float show(float x) { return isnan(x) ? 1000 : x == 0 ? copysign(500.0f, x) : x; }

kernel void running_maxima(global float *to, global const float *from, int n) {
  const int id = get_global_id(0);
  global const float *x = from + id;
  float r[12];
  r[0] = r[1] = r[2] = r[3] = r[4] = r[5] = x[0];
  for (int i = 1; i < n; ++i) {
    if (x[i] > r[0])
      r[0] = x[i];
    r[1] = r[1] <= x[i] ? x[i] : r[1];
    r[2] = r[2] < x[i] ? r[2] : x[i];
    if (!(x[i] >= r[3]))
      r[3] = x[i];
  }
  for (int i = 0; i < 8; i += 4)
    for (int j = 0; j < 4; ++j)
      r[4] = x[i + j] < r[4] ? x[i + j] : r[4];
  for (int i = 1; i < 1; ++i)
    r[5] = x[i] > r[5] ? x[i] : r[5];
  float sum = 0, product = 1;
  int limited = 0, other = 0;
  for (int i = 0; i < n; ++i) {
    float d = x[i] - x[0];
    if (d < 0)
      d = -d;
    if (!isnan(d))
      sum += d;
    float v = isnan(x[i]) ? 0 : x[i] * 100;
    if (v < 0)
      v = 0;
    if (v > 255)
      v = 255;
    limited += (uchar)v;
    // The conversion gets a number even if x is a NaN.
    float w = x[i] < 0 ? 0 : x[i];
    other += (int)(w > -1 ? w : 7.0f);
  }
  float sign = x[0] - x[0];
  sign = sign < 0 ? -sign : sign;
  r[6] = sum;
  r[7] = limited;
  r[8] = other;
  float zero = x[0] * 0;
  r[9] = 1 / (zero < 0 ? -zero : zero) > 0;
  r[10] = zero < 0 ? -zero : zero;
  r[11] = sign;
  for (int i = 0; i < 12; ++i)
    to[id * 12 + i] = show(r[i]);
}
