// Kernels call kernels of other sources with all kinds of arguments. Structures are copies, which
// the called kernel may modify, or read with a variable index.
typedef struct {
  int a[4];
  short3 v;
  char c;
} row;
typedef struct {
  row r;
  long n;
} table;
kernel void sum(global int *out, row r, int k, table t, local int *tile,
                read_only image2d_t i, sampler_t s, float3 f, global int *in);
static int twice(int x) { return 2 * x; }

kernel void caller(global int *out, global int *in, read_only image2d_t i,
                   local int *tile) {
  const int id = get_global_id(0);
  const sampler_t edge = CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST;
  table t = {{{id, 10, 20, 30}, {1, 2, 3}, -4}, 1L << 33};
  sum(out, t.r, 1, t, tile, i, edge, (float3)(1, 2, 3), in);
  t.r.a[1] += twice(out[id]);
  sum(out + 4, t.r, id, t, tile, i, edge, (float3)(t.r.a[1]), in);
  out[8 + id] = t.r.a[0] + t.r.c;
}
//--- -O0
typedef struct {
  int a[4];
  short3 v;
  char c;
} row;
typedef struct {
  row r;
  long n;
} table;
kernel void sum(global int *out, row r, int k, table t, local int *tile,
                read_only image2d_t i, sampler_t s, float3 f, global int *in);
kernel void middle(global int *out, row r, global int *in,
                   read_only image2d_t i, sampler_t s, local int *tile) {
  table t = {r, 5};
  t.r.a[3] = 7;
  sum(out, r, 3, t, tile, i, s, (float3)(0), in);
}
//---
typedef struct {
  int a[4];
  short3 v;
  char c;
} row;
typedef struct {
  row r;
  long n;
} table;
static int twice(int x) { return x + x + 1; }

kernel void sum(global int *out, row r, int k, table t, local int *tile,
                read_only image2d_t i, sampler_t s, float3 f, global int *in) {
  const int id = get_global_id(0), l = get_local_id(0);
  // A single load, either of the structure or of global memory.
  tile[l] = in[id] > 4 ? t.r.a[1] : in[7 - id];
  barrier(CLK_LOCAL_MEM_FENCE);
  r.a[k] += 100;
  out[id] = r.a[0] + r.a[1] * 2 + r.a[2] * 3 + r.a[3] * 5 + r.v.z + r.c +
            (int)(t.n >> 33) + t.r.a[k] + tile[l ^ 1] + twice((int)f.y) +
            read_imagei(i, s, (int2)(id + 2, 0)).x;
  barrier(CLK_LOCAL_MEM_FENCE);
}
