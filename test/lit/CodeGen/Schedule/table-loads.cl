// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s

// The iterations of an unrolled loop overlap, though each one loads from a table with an index
// that it has loaded and divided. One after the other, they take 1.8 times as long.
// CHECK: ldg.a.u32 {{.*}}], 1;
// CHECK-NOT: ldg.a.u32 {{.*}}], 2;
// CHECK: ldg.a.u32 {{.*}}], 1;
// CHECK: ldg.a.u32 {{.*}}], 2;
kernel void load(global int *to, global const int *from, int n) {
  int id = get_global_id(0), sum = 0;
  int4 t[5];
  t[0].x = 9;  t[0].y = 37;
  t[1].x = 55; t[1].y = 52;
  t[2].x = 49; t[2].y = 5;
  t[3].x = 17; t[3].y = 8;
  t[4].x = 32; t[4].y = 49;
  for (int i = 0; i < n; ++i) {
    uint x = from[(id + i) & 63] % 5u;
    sum += t[x].x * i + t[x].y;
  }
  to[id] = sum;
}
