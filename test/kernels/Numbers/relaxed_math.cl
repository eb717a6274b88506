// Float functions where speed matters more than the last bits.
kernel void relaxed_math(global float *out, global const float *a,
                         global const float *b) {
  int i = get_global_id(0), n = get_global_size(0);
  float x = a[i], y = b[i];
  out[i] = sqrt(x) * rsqrt(x) + exp(y) / (1 + exp(-y)) + x / 3;
  out[n + i] =
      sin(y) * sin(y) + cos(y) * cos(y) + mad(x, y, 0.5f) + pow(x, 1.5f);
  float3 v = normalize((float3)(x, y, 2)), w = cross(v, (float3)(0, 1, y));
  out[2 * n + i] = dot(w, w) + length(v) + fmax(x, y) + fabs(y) + floor(y);
}
