// Unaligned members, in private, local and global memory.
typedef struct __attribute__((packed)) {
  uchar tag;
  int count;
  long total;
  short2 step;
  float scale;
} record;

record make(int x) {
  record r = {x, x * 3, (long)x << 30, (short2)(x, 7), x * 0.5f};
  return r;
}

kernel void packed_structures(global int *out, global const uchar *data,
                              int n) {
  local record shared[32];
  int i = get_global_id(0), l = get_local_id(0);
  shared[l] = make(i + n);
  barrier(CLK_LOCAL_MEM_FENCE);
  record mine = shared[l ^ 1], other = make(n);
  other.total += mine.count;
  other.step.yx = mine.step;
  const record *r = i & 1 ? &mine : &other;
  const global record *g = (const global record *)(data + i);
  out[i] = r->tag + r->count * 3 + (int)(r->total >> 13) + r->step.x * 5 +
           r->step.y + (int)(r->scale * 8) + g->count + (int)g->total +
           g->step.x;
}
