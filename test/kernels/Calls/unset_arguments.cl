// A function gets a variable that only has a value under a condition, which must not be taken for true.
static int choose(int valid, int x) { return valid ? x : -1; }

kernel void unset_arguments(global int *out, global const int *in) {
  const int i = get_global_id(0), valid = in[i] > 3;
  int next;
  if (valid)
    next = in[i + 1];
  out[2 * i] = choose(valid, next);
  out[2 * i + 1] = valid;
}
