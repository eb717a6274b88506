// 64-bit atomics in global and local memory, and through pointers to either.
// The results don't depend on the order of the work-items.
void combine(volatile atomic_long *all, long x) {
  atomic_fetch_add(&all[0], x << 30);
  atomic_fetch_add(&all[0], 1L << 63); // 32 work-items: changes nothing.
  atomic_fetch_sub(&all[1], x << 20 | 1);
  atomic_fetch_xor(&all[2], x * 0x123456789abL);
  atomic_fetch_or(&all[3], 1L << (x & 63));
  atomic_fetch_and(&all[4], ~(1L << (x & 31) * 2));
  atomic_fetch_min(&all[5], (x - 40) << 33);
  atomic_fetch_max((volatile atomic_ulong *)&all[6], (ulong)(x - 40) << 33);
  long old = atomic_load(&all[7]);
  while (!atomic_compare_exchange_weak(&all[7], &old, old * 3))
    ;
}

kernel void atomics(global long *out, local long *near) {
  const int id = get_global_id(0);
  const long x = id;
  if (id < 8)
    atomic_store((local atomic_long *)near + id, out[id]);
  barrier(CLK_LOCAL_MEM_FENCE);
  combine(id & 1 ? (atomic_long *)near : (atomic_long *)out, x);
  atomic_fetch_add((global atomic_long *)out + 8, x << 30);
  atomic_fetch_max((global atomic_long *)out + 9, (x - 40) << 33);
  atomic_fetch_add((local atomic_long *)near, x);
  barrier(CLK_LOCAL_MEM_FENCE | CLK_GLOBAL_MEM_FENCE);
  if (id < 8)
    out[16 + id] = atomic_exchange((local atomic_long *)near + id, 0);
}
