// Plain stores take 32 bits at a time: others could find one half of a number.
// An exchange whose result nobody reads is a store, too.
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
