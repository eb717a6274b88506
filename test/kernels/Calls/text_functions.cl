// String and bit functions that Clang provides in all languages: for all address spaces in one
// program, and with arguments that "long long" would widen.
kernel void text_functions(global int *out, global const char *text) {
  char own[8] = {0};
  local char near[8];
  for (int i = 0; i < 8; ++i) {
    own[i] = text[i];
    near[i] = i < 3 ? text[i] : 0;
  }
  constant char *fixed = "a_c";
  out[0] = __builtin_memcmp(own, text, 8) + __builtin_memcmp(text, own, 5);
  out[1] = __builtin_strlen(near) + 10 * __builtin_strlen(fixed);
  out[2] = __builtin_strncmp(near, "abd", 3) < 0;
  out[3] = __builtin_strcmp(fixed, near) < 0;

  global const char *c = (global const char *)__builtin_memchr(text, 'c', 8);
  local char *b = (local char *)__builtin_memchr(near, 'b', 8);
  out[4] = (c - text) + 10 * (b - near);
  out[5] = *(constant char *)__builtin_memchr(fixed, '_', 3);
  out[6] = (__builtin_memchr(text, 'h', 8) ? 1 : 0) +
           (__builtin_memchr(near, 'h', 8) ? 2 : 0);

  const long n = text[0] - 'a' + 1;
  out[7] = __builtin_clzll(n) + 100 * __builtin_popcountll(-n);
}
