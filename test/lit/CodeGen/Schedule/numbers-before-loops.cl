// RUN: kclc --link --chip=0x44021400 -O2 --print=report %s | FileCheck %s

// The number that ends a text gets its register once.
kernel void fill(global uint *text, global const uint *from) {
  for (int i = 0; from[i]; ++i)
    text[from[i]] = 0x12345;
}
// CHECK: mov.{{.*}}, 74565;
// CHECK: ldg
// CHECK: ldg
// CHECK-NOT: 74565;
// CHECK: br {{.*}}, #-
