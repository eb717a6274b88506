// Two offsets beyond 4 GB, whose difference is within the buffer.
kernel void far_apart(global const int *from, global int *to, long far) {
  const int i = get_global_id(0);
  global const uchar *first =
      (global const uchar *)from + (far - 5368709124l);
  global const uchar *byte = first;
  uint sum = i;
  for (; byte < first + 2; ++byte) {
    if ((sum ^ (uint)(byte - first)) % 5 == 0)
      break;
    sum += (uint)(byte - (global const uchar *)from);
  }
  to[i] = 1000 * sum + byte[-1];
}
