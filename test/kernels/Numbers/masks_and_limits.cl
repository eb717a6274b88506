// Tests, masks and clamps, of which several are combined to one instruction.
kernel void masks_and_limits(global int *to, global const uint *from) {
  const int i = get_global_id(0);
  const uint x = from[i], y = from[i + 24] & x * 77, few = x & 0x81;
  const ushort s = x, t = y;
  to += i * 24;
  // Whether all set bits of one value are also set in another one.
  if ((x & y) == y)
    *to += 1;
  if (few != (few | y))
    *to += 2;
  if (t == (s & t))
    *to += 4;
  *to++ += ((x | 5) == x) * 8 + ((few & 0x81) != 0x81) * 16;
  // Masks with constants, and bitwise selects.
  *to++ = x & 12 | y;
  *to++ = 3 | x & y;
  *to++ = y & 1023 | 512;
  *to++ = (ushort)(s & 28 | t);
  *to++ = ~x & 12 | y;
  *to++ = bitselect(x, y, few * 99);
  *to++ = bitselect(s, t, (ushort)0xFF0);
  // Parts of integers.
  *to++ = (char)x;
  *to++ = (int)(x << 24) >> 24;
  *to++ = (x & 0xFFFF) * (y & 0xFFFF);
  // Nested clamps.
  const int n = x;
  *to++ = min(min(n, 97), 23);
  *to++ = max(max(n, -9), -90);
  *to++ = clamp(clamp(n, 0, 255), 0, 200);
  *to++ = min(max(min(x, 50u), 7u), 60u);
  *to++ = (char)clamp(n, -40, 40);
  *to++ = (uchar)min(x, 200u);
  *to++ = (char)min(x, 200u);
  // Saturating conversions.
  const float f = n;
  *to++ = (short)clamp(f, -32768.f, 32767.f);
  *to++ = (int)clamp(f * 4, -2147483648.f, 2147483520.f) / 4;
  *to++ = (short)clamp(f, -32768.f, 99.9f);
  *to++ = (int)clamp(f, -32768.f, 32767.f);
  *to++ = (int)clamp(f, -100.5f, 2147483648.f) / 4;
  *to++ = (uint)clamp(f, 3.5f, 4294967296.f) / 4;
}
