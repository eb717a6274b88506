// Library routines that a program declares, as old headers
// do, and atomic operations with their size as an operand.
float __precise_div(float x, float y);
float __precise_recip(float x);
long __divdi3(long a, long b);
int __idiv(int a, int b);
size_t __HW_get_global_id(uint d);
kernel void declared_routines(global float *out, global long *l, global uint *a) {
  size_t i = __HW_get_global_id(0);
  float x = out[i], y = x + 3;
  out[i] = __precise_div(x, y) == x / y ? 1 : 0;
  out[i] += __precise_recip(y) == 1 / y ? 2 : 0;
  l[i] = __divdi3(l[i] * 1000003, 77 + i) * 100 + __idiv((int)i * -5, 3);
  int one = i + 1, old;
  _cl20_atomic_fetch_key(4, (volatile global char *)a, (char *)&one, (char *)&old, 0, 5, 2);
  int most = 0;
  _cl20_atomic_fetch_key(4, (volatile global char *)(a + 1), (char *)&one, (char *)&most, 5, 0, 2);
  long big = i, was;
  _cl20_global_atomic_exchange(8, a + 2, &big, &was, 5, 4);
  int expected = 0, desired = 9;
  if (_cl20_atomic_compare_exchange_strong(4, a + 4, &expected, &desired, 5, 5, 2)) atomic_inc(a + 5);
  int flag;
  _cl20_global_atomic_flag_test_and_set(4, a + 6, &flag, 5, 2);
  atomic_add(a + 7, flag);
}
