// Integers that are combined from the elements of a vector, and cast to it.
kernel void combined_vectors(global ushort4 *out, global const ushort *in,
                             global const uchar *bytes) {
  int i = get_global_id(0);
  in += 9 * i;
  bytes += 5 * i;
  out += 5 * i;
  ulong high = 0x3c00 | (uint)in[2] << 16;
  out[0] = as_ushort4(in[0] | (uint)in[1] << 16 | high << 32);
  uint pixel = 0x3c00 | (uint)in[4] << 16;
  out[1] = as_ushort4(in[3] | (ulong)pixel << 16 | (ulong)in[5] << 48);
  ulong middle = 0x70500 | bytes[1] | (uint)bytes[2] << 24;
  uchar8 all = as_uchar8(bytes[0] | middle << 24 | (ulong)bytes[3] << 56);
  out[2] = convert_ushort4(all.odd) + bytes[4];
  // Vectors that are extended before the cast.
  uchar2 pair = as_uchar2((ushort)(in[6] * 3));
  out[3] = as_ushort4(as_ulong(convert_uint2(pair)));
  uchar4 word = as_uchar4((uint)in[7] * in[8]);
  out[4].lo = convert_ushort2(as_uint2(as_ulong(convert_ushort4(word))));
}
