// Products of factors that are known to have 24 bits at most, some just above, and sums of which only the low bits are used.
#define X(n) (x >> 8 * n & 255)
#define Y(n) (y >> 8 * n & 255)
#define SIGNED(v, n) ((int)((v) << (24 - 8 * n)) >> 24)

kernel void short_factors(global const uint *in, global uint *out) {
  const uint i = get_global_id(0), x = in[2 * i], y = in[2 * i + 1];
  const uint product = X(0) * Y(1);
  const uint results[] = {
      X(1) * Y(2) + X(3) * Y(3),
      (X(0) + Y(0) + X(1)) * (X(2) + 3),
      product * X(2),
      product * product,            // has 32 bits
      product * (x >> 8) + product, // has 40
      (x >> 8) * (y >> 8),
      (x >> 7) * (y >> 8), // 25 bits
      (uint)(SIGNED(x, 1) * SIGNED(y, 2)),
      (uint)((int)x >> 8) * (uint)((int)y >> 8),
      (uint)((int)x >> 7) * (uint)((int)y >> 8),
      (255 - X(1)) * Y(1) + X(1) * X(3),
      (256 - X(3)) * Y(0),
      (X(0) - Y(0)) * Y(3), // negative as often as not
      min(x, 255u) * min(y, 0xffffffu),
      min(x, 0x1ffffffu) * Y(1),
      (uint)(clamp((int)x, 0, 255) * clamp((int)y, -256, 255)),
      (uint)max((int)X(0) - (int)Y(0), 0) * Y(2),
      abs_diff(X(0), Y(0)) * abs_diff(X(1), Y(1)),
      hadd(X(0), Y(0)) * Y(1),
      hadd(x, y) * Y(1),
      clz(X(0)) * clz(y),
      abs((int)X(1) - (int)Y(1)) * Y(2),
      abs((int)x) * Y(2), // INT_MIN stays negative
      mul24(X(0), Y(0)) * X(1),
      mul24(x, y) * Y(1), // of the low bits of both
      (x * y + 13849) & 0xffff,
      ((x * y + y) * x - y) & 0xffffff,
      ((x * y + y) * x - y) & 0x1ffffff,
      (ushort)(x * y ^ x) + ((x * y + y) >> 31), // the high bits have another use
      (uchar)((x * 2654435761u + y) * y),
      ((x * y) << 4 | 9) & 0xfff,
      (1u << (x * y & 31)) + (x * 5 & 0xffff)};
  for (uint n = 0; n < sizeof(results) / 4; ++n)
    out[n * get_global_size(0) + i] = results[n];
}
