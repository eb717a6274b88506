// The first arguments of the call must not be in the registers
// in which the vector needs sixteen consecutive ones, twice.
// RUN: kclc --link --64 --chip=d220v1 -cl-std=CL2.0 -O2 \
// RUN:   --link-options="-O2 -kstr-register-footprint=8" --print=log %s
typedef struct {
  int first[4];
  int4 second;
} row;
__attribute__((noinline)) row change(row r, row *p, uint x) {
  p->first[1] = x;
  return r;
}
kernel void run(global const uint *in, global uint *out) {
  size_t i = get_global_id(0);
  global const uint *mine = in + 8 * i;
  int16 v = 1;
  row r = {{1}, mine[0]};
  v[mine[0] % 16] = 1;
  r = change(r, &r, 1);
  out[8 * i + 2] = v.s0;
}
