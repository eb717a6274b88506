// Atomic operations on private variables, which
// the GPU's atomic instructions can't access.
kernel void private_atomics(global uint *out, global const uint *in) {
  const int id = get_global_id(0);
  const uint x = in[id];
  atomic_uint sum, most, table[4];
  atomic_init(&sum, x);
  atomic_init(&most, 100);
  for (int i = 0; i < 4; ++i)
    atomic_init(&table[i], i);
  atomic_fetch_add(&sum, 5);
  atomic_fetch_max(&most, x);
  const uint before = atomic_exchange(&table[x & 3], 50);
  uint expected = 50;
  const bool good = atomic_compare_exchange_strong(&table[1], &expected, 60);
  const uint seen = expected;
  while (!atomic_compare_exchange_weak(&table[2], &expected, expected + 7))
    ;
  atomic_fetch_xor_explicit(&sum, 0xff, memory_order_relaxed,
                            memory_scope_work_item);
  out[id * 6] = atomic_load(&sum);
  out[id * 6 + 1] = atomic_load(&most);
  out[id * 6 + 2] = before;
  out[id * 6 + 3] = seen + good * 1000;
  out[id * 6 + 4] = atomic_load(&table[1]);
  out[id * 6 + 5] = atomic_load(&table[2]);
}
