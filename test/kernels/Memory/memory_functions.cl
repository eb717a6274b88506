// Copies and fills that are expanded to loops: long ones, and those of unknown length.
typedef struct {
  int numbers[300];
  char text[70];
} record;

void fill(uchar *bytes, uint count) {
  for (uint i = 0; i < count; ++i)
    bytes[i] = i * 7 + count;
}

kernel void memory_functions(global record *records, global uint *sums,
                             uint n) {
  uint i = get_global_id(0);
  record r = records[i];
  r.numbers[i * 3] = r.text[i] + n;
  records[i + 4] = r;

  uchar a[96], b[96];
  fill(a, 96);
  fill(b, 96);
  uint length = n + i * 7;
  __builtin_memcpy(b + 3, a + 5, length);
  __builtin_memset(a + 1, i + 40, length);
  __builtin_memmove(a + 20, a + 17, length);
  __builtin_memmove(b + 20, b + 27, length);
  int words[200];
  __builtin_memset(words, 5, sizeof(words));
  uint sum = words[length];
  for (uint k = 0; k < 96; ++k)
    sum = sum * 31 + a[k] * 3 + b[k];
  sums[i] = sum;
}
