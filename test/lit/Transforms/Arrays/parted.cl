// Arrays of which only a part is used as one, at each level that optimises and
// without any loop.
// RUN: kclc -O1 --link --print=report %s | FileCheck %s
// RUN: kclc -O2 --link --print=report %s | FileCheck %s
struct S { int a, b, c; };

// Local memory has room for the rest from -O2 on.
// CHECK: "Name": "members"
// CHECK: "Stack size per work-item": "{{0|20}} bytes"
kernel void members(global int *p, int i) {
  struct S t[4];
  t[0].a = p[1] + 1; t[1].a = p[2] * 2; t[2].a = p[3] + 3; t[3].a = p[4] * 4;
  t[0].b = t[1].b = t[2].b = t[3].b = p[5];
  t[0].c = t[1].c = t[2].c = t[3].c = p[6];
  p[0] = t[i & 3].a + t[2].b * t[1].c;
}

// CHECK: "Name": "middle"
// CHECK: "Stack size per work-item": "{{0|20}} bytes"
kernel void middle(global int *p, int i) {
  int t[32];
  t[9] = p[1] + 1; t[10] = p[2] * 2; t[11] = p[3] + 3; t[12] = p[4] * 4;
  p[0] = t[(i & 3) + 9];
}
