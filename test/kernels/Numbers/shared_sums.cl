// Sums of several values begin with their common operands, if the program allows reassociation.
kernel void shared_sums(global float *o, global const float *a, float s, float t, float u) {
  int i = get_global_id(0);
  float x = a[4 * i], y = a[4 * i + 1], z = a[4 * i + 2], w = a[4 * i + 3];
  o[4 * i] = mad(x, y, z) + s + t + u;
  o[4 * i + 1] = z + s + w + t + u;
  o[4 * i + 2] = (x + s) * y + u + (t + 3.0f);
  o[4 * i + 3] = s * y * t * z * u + w * s * t * x * u;
}
