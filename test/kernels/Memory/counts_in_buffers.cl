// Counts elements in a buffer, which may be the one that contains them.
kernel void counts_in_buffers(global uint *counts, global const uint *words,
                              int n) {
  int id = get_global_id(0);
  global const uchar *bytes = (global const uchar *)words;
  for (int i = 0; i < 4 * n; i++)
    counts[id * 16 + (bytes[id * 64 + i] & 15)] += i + 1;
  for (int i = 0; i < n; i++)
    counts[id * 16 + (words[id * 16 + i] >> 28)] += words[id * 16 + i] * 5 + i;
  for (int i = 0; i < 32; i++)
    counts[id * 16 + bytes[id * 64 + i] % 16]++;
}
