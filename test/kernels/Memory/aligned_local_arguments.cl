// Local memory of arguments is aligned to the size of its type, also after smaller arguments and
// after the kernel's own variables.
kernel void aligned_local_arguments(global uint *out, local char *a, local int8 *b, local char *c,
                                    local long16 *d) {
  local char own[3];
  own[0] = a[0] = c[0] = 1;
  b[0] = 2;
  d[0] = 3;
  out[0] = (uint)(size_t)b % sizeof(*b) + (uint)(size_t)d % sizeof(*d);
  out[1] = own[0] + a[0] + c[0] + b[0].s7 + d[0].sf;
}
