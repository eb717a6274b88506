// An inner loop of which a late iteration would also end the loop around it.
kernel void ends_of_two_loops(global const float *in, global uint *out) {
  int id = get_global_id(0);
  uint sum = 0;
  int count = 0;
  for (int i = 0; i < 3; i++) {
    int x = 0;
    {
      int j = 0;
      while (j < i) {
        x = x * 3 + j;
        if (x > 1000) {
          count++;
          break;
        }
        j++;
      }
    }
    if (x > 10) {
      out[id * 4 + 3] = i;
      return;
    }
  }
  for (int i = 0; i < 3; i++)
    sum = sum * 7 + in[id + i];
  out[id * 4] = sum;
  out[id * 4 + 1] = count;
}
