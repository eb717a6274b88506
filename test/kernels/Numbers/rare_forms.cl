// Rare code: parts of wide vectors, casts between address spaces,
// blocks, and built-in functions that are declared again.
float __attribute__((overloadable)) fabs(float);
void __attribute__((overloadable)) barrier(cl_mem_fence_flags);

int (^const minus_seven)(int) = ^(int i) { return i - 7; };

// Has private memory after that of its caller, whose size is an odd number of bytes.
__attribute__((noinline)) uint behind(short *p, global const uint *in) {
  uint order[20];
  for (int i = 0; i < 20; ++i)
    order[i] = i;
  for (int i = 0; i < 20; ++i)
    order[in[i] % 20] = i;
  *p += order[in[20] % 20] < 20;
  return in[21];
}

kernel void rare_forms(global uint *out, global const uint *in) {
  const size_t i = get_global_id(0);
  global const uint *my = in + 32 * i;
  out += 8 * i;

  // A private array that is loaded as vectors of several sizes.
  uint parts[16];
  vstore16(vload16(0, my), 0, parts);
  const uint8 low = vload8(0, parts);
  const uint4 high = vload4(3, parts), middle = vload4(1, parts);
  out[0] = low.s3 * high.x + middle.y - low.s7 + high.w;

  // A byte of a vector of 1024 bits.
  const ulong16 wide = convert_ulong16(vload16(0, my)) * 0x100010001;
  const ulong16 other = convert_ulong16(vload16(1, my));
  const ulong16 chosen = (char)wide.sc > 0 ? wide : other;
  out[1] = chosen.s3 + (chosen.s4 >> 32) + (uchar)(wide.s5 >> 40);

  local uint shared[16];
  shared[get_local_id(0)] = my[0];
  barrier(CLK_LOCAL_MEM_FENCE);
  uint *any = shared;
  out[2] = (to_private(any) == 0) + 2 * (to_global(any) == 0) +
           4 * (to_local((uint *)out) == 0) + 8 * (to_local(any) == shared);
  // Offsets of more than 2 GB, which don't exist with 32-bit addresses.
  const ulong base = (ulong)in;
  const uint distance = my[3] | 0x80000000;
  if (sizeof(size_t) == 8)
    out[2] += 16 * ((ulong)((global const char *)in + distance) - base != distance);
  out[3] = shared[15 - get_local_id(0)];

  const int n = my[1] & 15;
  int (^const sum)(int) = ^(int count) {
    int result = 0;
    for (int x = 0; x < count; ++x)
      result += n + x;
    return result;
  };
  out[4] = sum(n + 3);
  out[5] = minus_seven(n);

  const float f = (int)my[2] / 65536;
  out[6] = (int)fabs(f) + (int)__builtin_floorf(f / 8);
  short last = n;
  const uint word = behind(&last, my);
  out[7] = __builtin_fmaf(n, 3, 2) + (word - my[21]) + ((last - n) >> 1);
}
