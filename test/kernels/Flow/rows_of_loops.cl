// Consecutive loops, each of which continues where the previous one has stopped.
kernel void rows_of_loops(global uint *out, global const uchar *text,
                          uint gap) {
  const uint i = get_global_id(0);
  uint at = i, sum = 0;
#pragma unroll
  for (uint k = 0; k < 20; k++) {
    while (text[at & 255] != (k & 3))
      at++;
    at += gap;
    sum = sum * 3 + at;
  }
  out[i * 2] = at;
  out[i * 2 + 1] = sum;
}
