//===- Atomics64.cl - Emulate 64-bit atomics ------------------------------===//
//
// For chips without these instructions. All chips have a 64-bit
// compare-exchange in global memory. Local memory needs a lock. Private memory
// needs neither, since no other work-item can access it.
//
//===----------------------------------------------------------------------===//

#include "Library.h"
#include "Locks.h"

/// The functions return the old value of the object.
#define OPERATION(NAME, TYPE, NEW)                                             \
  TYPE __atomic64_##NAME##_local(volatile local TYPE *object, TYPE operand) {  \
    TYPE old;                                                                  \
    ONE_BY_ONE(lockWorkGroup(), unlockWorkGroup(), old = *object;              \
               *object = NEW);                                                 \
    return old;                                                                \
  }                                                                            \
  TYPE __atomic64_##NAME##_generic(volatile TYPE *object, TYPE operand) {      \
    volatile local TYPE *near = to_local(object);                              \
    if (near)                                                                  \
      return __atomic64_##NAME##_local(near, operand);                         \
    volatile global TYPE *far = to_global(object);                             \
    if (!far) {                                                                \
      const TYPE old = *object;                                                \
      *object = NEW;                                                           \
      return old;                                                              \
    }                                                                          \
    TYPE old = *far; /* if it is torn, the exchange fails and corrects it */   \
    while (!atomic_compare_exchange_weak_explicit(                             \
        (volatile global atomic_##TYPE *)far, &old, NEW, memory_order_relaxed, \
        memory_order_relaxed))                                                 \
      ;                                                                        \
    return old;                                                                \
  }

OPERATION(xchg, long, operand)
OPERATION(add, ulong, old + operand) // Wraps around, also for signed objects.
OPERATION(and, long, old &operand)
OPERATION(or, long, old | operand)
OPERATION(xor, long, old ^ operand)
OPERATION(min, long, min(old, operand))
OPERATION(max, long, max(old, operand))
OPERATION(umin, ulong, min(old, operand))
OPERATION(umax, ulong, max(old, operand))

long __atomic64_cmpxchg_local(volatile local long *object, long expected,
                              long desired) {
  long old;
  ONE_BY_ONE(lockWorkGroup(), unlockWorkGroup(), old = *object;
             if (old == expected) *object = desired);
  return old;
}

long __atomic64_cmpxchg_generic(volatile long *object, long expected,
                                long desired) {
  volatile local long *near = to_local(object);
  if (near)
    return __atomic64_cmpxchg_local(near, expected, desired);
  volatile global long *far = to_global(object);
  if (!far) {
    const long old = *object;
    if (old == expected)
      *object = desired;
    return old;
  }
  atomic_compare_exchange_strong_explicit(
      (volatile global atomic_long *)far, &expected, desired,
      memory_order_relaxed, memory_order_relaxed);
  return expected;
}
