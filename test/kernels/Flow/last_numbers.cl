// Loops that compare a value of the previous iteration, while that of the current one is known.
kernel void last_numbers(global int *out, global const int *in, int n) {
  int last = 1;
  for (int i = 0; i < n; ++i) {
    int number = in[i];
    if (number > 0) {
      out[i] = last < 0 ? 1 : 2;
      int count = 0;
      do
        ++count;
      while (count < last);
      out[n + i] = count;
    } else if (number < 0)
      out[i] = last > 0 ? 3 : 4;
    last = number;
  }
}
