// A flag says whether loops end at the first sum that overflows, or at the first one that doesn't.
kernel void ends_by_flag(global uint *out, global const uint *steps, int limit) {
  const int i = get_global_id(0);
  const bool overflows = i < limit;
  uint sum = 0, last, count = 0;
  do {
    last = sum;
    sum += steps[i];
    ++count;
    // -O3 makes this a loop of its own for each limit.
    if (limit > 3)
      out[8] = count;
    else
      out[9] = count;
  } while ((sum < last && count < 100) != overflows);
  out[2 * i] = sum;
  out[2 * i + 1] = count;
}
