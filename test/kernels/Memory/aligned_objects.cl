// Private objects of called functions are aligned to the size of their type, however deep the
// calls, and whatever the frames of the callers contain.

#define FUNCTION(NAME, TYPE, NEXT)                                             \
  __attribute__((noinline)) int NAME(void) {                                   \
    volatile char Odd = 1;                                                     \
    volatile TYPE Object = 0;                                                  \
    volatile uintptr_t Address = (uintptr_t)&Object;                           \
    return (Address % sizeof(TYPE) == 0 ? Odd : 0) + 10 * NEXT;                \
  }

FUNCTION(short2s, short2, 0)
FUNCTION(int4s, int4, short2s())
FUNCTION(int8s, int8, int4s())
FUNCTION(int16s, int16, int8s())
FUNCTION(long16s, long16, int16s())

kernel void aligned_objects(global int *Out) {
  volatile short Odd = 7;
  Out[0] = long16s() + Odd;
  Out[1] = int8s();
  Out[2] = int4s();
}
