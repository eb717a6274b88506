//===- AtomicRoutines.cl - Atomic functions with the size as an argument --===//
//
// Old code calls these if the order or the scope isn't constant. They always
// use the strongest order and scope. Objects have 4 or 8 bytes. Operands and
// results are passed by address.
//
//===----------------------------------------------------------------------===//

#include "Library.h"

static void fence(void) {
  atomic_work_item_fence(CLK_LOCAL_MEM_FENCE | CLK_GLOBAL_MEM_FENCE,
                         memory_order_seq_cst, memory_scope_all_svm_devices);
}

#define RELAXED memory_order_relaxed, memory_scope_all_svm_devices

/// Executes \p BODY with TYPE and ATOMIC defined for the size of the object.
#define FOR_SIZE(SPACE, BODY)                                                  \
  fence();                                                                     \
  if (size == 8) {                                                             \
    typedef long TYPE;                                                         \
    volatile SPACE atomic_long *const ATOMIC = object;                         \
    BODY;                                                                      \
  } else {                                                                     \
    typedef int TYPE;                                                          \
    volatile SPACE atomic_int *const ATOMIC = object;                          \
    BODY;                                                                      \
  }                                                                            \
  fence()

#define OPERATIONS(SPACE, PREFIX)                                              \
  void PREFIX##load(uint size, volatile SPACE void *object, void *result,      \
                    int order, int scope) {                                    \
    /* The fence has made writes of other devices visible. */                  \
    FOR_SIZE(SPACE, *(TYPE *)result = atomic_load_explicit(                    \
                        ATOMIC, memory_order_relaxed, memory_scope_device));   \
  }                                                                            \
  void PREFIX##store(uint size, volatile SPACE void *object, void *value,      \
                     int order, int scope) {                                   \
    FOR_SIZE(SPACE, atomic_store_explicit(ATOMIC, *(TYPE *)value, RELAXED));   \
  }                                                                            \
  void PREFIX##exchange(uint size, volatile SPACE void *object, void *value,   \
                        void *result, int order, int scope) {                  \
    FOR_SIZE(SPACE, *(TYPE *)result = atomic_exchange_explicit(                \
                        ATOMIC, *(TYPE *)value, RELAXED));                     \
  }                                                                            \
  bool PREFIX##compare_exchange_strong(uint size, volatile SPACE void *object, \
                                       void *expected, void *desired,          \
                                       int success, int failure, int scope) {  \
    bool isEqual;                                                              \
    FOR_SIZE(SPACE, isEqual = atomic_compare_exchange_strong_explicit(         \
                        ATOMIC, (TYPE *)expected, *(TYPE *)desired,            \
                        memory_order_relaxed, RELAXED));                       \
    return isEqual;                                                            \
  }                                                                            \
  bool PREFIX##compare_exchange_weak(uint size, volatile SPACE void *object,   \
                                     void *expected, void *desired,            \
                                     int success, int failure, int scope) {    \
    return PREFIX##compare_exchange_strong(size, object, expected, desired,    \
                                           success, failure, scope);           \
  }                                                                            \
  void PREFIX##flag_test_and_set(uint size, volatile SPACE void *object,       \
                                 void *result, int order, int scope) {         \
    int one = 1;                                                               \
    PREFIX##exchange(4, object, &one, result, order, scope);                   \
  }                                                                            \
  void PREFIX##flag_clear(uint size, volatile SPACE void *object, int order,   \
                          int scope) {                                         \
    int zero = 0;                                                              \
    PREFIX##store(4, object, &zero, order, scope);                             \
  }

OPERATIONS(global, __sized_global_atomic_)
OPERATIONS(local, __sized_local_atomic_)
OPERATIONS(, __sized_atomic_)

/// \p key is the index of the operation in this list: add, sub, and, or, xor,
/// max, min, inc, dec. Signed sums wrap around, too.
#define FETCH(SPACE, PREFIX, KEY, CHAR, INT, LONG)                             \
  void PREFIX##KEY(uint size, volatile SPACE CHAR *object, CHAR *value,        \
                   CHAR *result, int key, int order, int scope) {              \
    const LONG with = key >= 7    ? 1                                          \
                      : size == 8 ? *(LONG *)value                             \
                                  : *(INT *)value;                             \
    LONG old = 0, new;                                                         \
    PREFIX##load(size, object, &old, order, scope);                            \
    do {                                                                       \
      if (size != 8)                                                           \
        old = (INT)old;                                                        \
      new = key == 0 || key == 7   ? (ulong)old + with                         \
            : key == 1 || key == 8 ? (ulong)old - with                         \
            : key == 2             ? old &with                                 \
            : key == 3             ? old | with                                \
            : key == 4             ? old ^ with                                \
            : key == 5             ? max(old, with)                            \
                                   : min(old, with);                                       \
    } while (!PREFIX##compare_exchange_strong(size, object, &old, &new, order, \
                                              order, scope));                  \
    if (size == 8)                                                             \
      *(LONG *)result = old;                                                   \
    else                                                                       \
      *(INT *)result = old;                                                    \
  }

FETCH(global, __sized_global_atomic_, fetch_key, char, int, long)
FETCH(local, __sized_local_atomic_, fetch_key, char, int, long)
FETCH(, __sized_atomic_, fetch_key, char, int, long)
FETCH(global, __sized_global_atomic_, fetch_key_unsigned, uchar, uint, ulong)
FETCH(local, __sized_local_atomic_, fetch_key_unsigned, uchar, uint, ulong)
FETCH(, __sized_atomic_, fetch_key_unsigned, uchar, uint, ulong)
