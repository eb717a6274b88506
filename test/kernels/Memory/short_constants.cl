// Constant data that is shorter than what the kernel could read, or that doesn't exist.
kernel void short_constants(global int *out, constant int *few, constant short *odd,
                            constant float *none, int count) {
  const int i = get_global_id(0);
  int sum = few[0] + (count > 1 ? few[1] : 0) + (count > 5 ? few[5] : 0) + odd[2];
  if (none)
    sum += (int)none[0];
  if (count > 8)
    sum += few[8] * odd[3];
  out[i] = sum * i;
}
