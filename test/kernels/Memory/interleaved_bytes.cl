// Bytes are read from private words, but never written. The words must not be interleaved
// between the lanes of a wave then.
kernel void interleaved_bytes(global uint *out, global const uint *in) {
  const uint i = get_global_id(0);
  uint words[24];
  for (uint k = 0; k < 24; ++k)
    words[k] = in[(i + k) & 63];
  const uchar4 bytes = ((private const uchar4 *)words)[in[i] % 24];
  out[i] = bytes.y + 256 * bytes.w;
}
