// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s
// RUN: kclc --link --chip=0x44021400 --print=report -DIN_FUNCTION %s | FileCheck %s

// The iterations of an unrolled loop overlap, though each one loads from a table with an index
// that it has loaded and divided. One after the other, they take 1.8 times as long.
// CHECK: ldg.a.u32 {{.*}}], 1;
// CHECK-NOT: ldg.a.u32 {{.*}}], 2;
// CHECK: ldg.a.u32 {{.*}}], 1;
// CHECK: ldg.a.u32 {{.*}}], 2;
#define SET(T)                                                                 \
  T[0].x = 9;  T[0].y = 37;                                                    \
  T[1].x = 55; T[1].y = 52;                                                    \
  T[2].x = 49; T[2].y = 5;                                                     \
  T[3].x = 17; T[3].y = 8;                                                     \
  T[4].x = 32; T[4].y = 49;
int find(uint x, int i) {
  int4 t[5];
  SET(t)
  return t[x].x * i + t[x].y;
}
kernel void load(global int *to, global const int *from, int n) {
  int id = get_global_id(0), sum = 0;
  int4 t[5];
  SET(t)
  for (int i = 0; i < n; ++i) {
    uint x = from[(id + i) & 63] % 5u;
#ifdef IN_FUNCTION
    sum += find(x, i);
#else
    sum += t[x].x * i + t[x].y;
#endif
  }
  to[id] = sum;
}
