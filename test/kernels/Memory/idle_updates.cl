// Atomic operations that don't change the value, and return it.
#define FIND(OPERATION, OBJECT, NUMBER)                                        \
  found[n++] = atomic_fetch_##OPERATION(OBJECT, NUMBER);                       \
  found[n++] = atomic_fetch_##OPERATION##_explicit(                            \
      OBJECT, NUMBER, memory_order_relaxed, memory_scope_device)

kernel void idle_updates(global ulong *found, global atomic_ulong *u,
                         global atomic_long *s, global atomic_uint *word) {
  int n = 0;
  FIND(max, u, 0ul);
  FIND(min, u, ~0ul);
  FIND(max, s, LONG_MIN);
  FIND(min, s, LONG_MAX);
  FIND(or, u, 0ul);
  FIND(and, u, ~0ul);
  FIND(xor, u, 0ul);
  FIND(add, u, 0ul);
  FIND(sub, s, 0l);
  FIND(max, word, 0u);
  FIND(and, word, ~0u);
  local atomic_ulong own;
  atomic_init(&own, found[0]);
  FIND(max, &own, 0ul);
  FIND(min, &own, ~0ul);
  // Others replace the value.
  FIND(min, u, 0ul);
  FIND(max, s, LONG_MAX);
}
