// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s

// A table of vectors whose components are set one by one stays in constant memory: with a variable
// index into constant registers, the loop takes 1.6 times as long.
// CHECK: "Number of constant aggregates stored by reference in global memory": "1"
kernel void components(global int *to, global const int *from, int n) {
  short4 t[5];
  t[0].x = 1; t[0].y = 6;
  t[1].x = 8; t[1].y = 13;
  t[2].x = 15; t[2].y = 20;
  t[3].x = 22; t[3].y = 4;
  t[4].x = 6; t[4].y = 11;
  int sum = 0;
  for (int i = 0; i < n; ++i)
    sum += t[from[i] % 5u].x * t[from[i] % 5u].y;
  *to = sum;
}
