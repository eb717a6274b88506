// Differences that are only selected where they don't overflow. Each line reads
// another value, so that no two of them share a difference.
kernel void selected_differences(global int *out, global short *small,
                                 global float *large, global const int *in,
                                 int limit) {
  const int i = get_global_id(0);
  const int a = in[i], b = in[i + 8], c = in[i + 16], d = in[i + 24],
            e = in[i + 32], f = in[i + 40], g = in[i + 48];
  out += i * 4;
  out[0] = a > limit ? a - limit : 0;
  out[1] = b >= -limit ? 0 : b + limit;
  out[2] = max(c > limit ? c - limit : 0, 5);
  int most = 0, peak = INT_MIN;
  for (int k = i + 56; k < i + 59; ++k) {
    const int drop = peak > in[k] ? peak - in[k] : 0;
    most = max(most, drop);
    peak = max(peak, in[k]);
  }
  out[3] = most;
  small[2 * i] = d > limit ? d - limit : 0;
  small[2 * i + 1] = (short)e > (short)limit ? (short)e - (short)limit : 0;
  large[2 * i] = f > limit ? f - limit : 0;
  large[2 * i + 1] = g <= limit ? 0 : convert_float_rtz(g - limit);
}
