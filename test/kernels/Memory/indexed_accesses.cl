// A negative index with a constant that makes the sum valid, indexes of vectors, and elements that
// cross the boundary of a vector.
kernel void indexed_accesses(global int *out, global float4 *vectors,
                             global ulong2 *longs, global uchar *bytes,
                             global const int *in, int step, int back) {
  const int id = get_global_id(0);
  const int place = id * step - back;
  int sum = in[place + 9] + 3 * in[place + 10];
  if (sum & 1)
    sum += in[place + 12] - in[(7 - id & 7) + 3];
  out[id] = sum;

  const global float4 *rows = (const global float4 *)in;
  vectors[id + 1] = convert_float4(as_int4(rows[id])) +
                    (float4)(0, 1, 2, as_int(rows[id + 1].y));
  longs[id] = (ulong2)(sum, id) * 0x100000001ul + longs[id];
  longs[id + 32].y = longs[id + 32].x ^ 5;
  vstore3(vload3(id, bytes) + (uchar3)(1, 2, 3), id, bytes);
  ((global ushort8 *)bytes)[id + 8] =
      ((global ushort8 *)bytes)[id + 40] * (ushort)3;
}
