// A guard with two lower limits for the induction variable.
kernel void two_lower_limits(global int *out, global const int *in, int low, int high) {
  int id = get_global_id(0), sum = 0;
  for (int i = 0; i < high; i++)
    if (i + id > low && i > high - 9)
      sum += in[i];
  out[id] = sum;
}
