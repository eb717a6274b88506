// Plain 64-bit stores write 32 bits at a time, and another work-item could read one half of the
// value. So atomic stores are exchanges, and unused exchanges remain exchanges.
// RUN: kclc --link --print=report -cl-std=CL2.0 %s | FileCheck %s

// CHECK-NOT: stg
// CHECK:     atomic.xchg.u64
// CHECK-NOT: stg
// CHECK:     atomic.xchg.u64
// CHECK-NOT: stg
kernel void store(global atomic_long *p, long v) {
  atomic_store_explicit(p, v, memory_order_relaxed);
  atomic_exchange_explicit(p + 1, v, memory_order_relaxed);
}
