// RUN: kclc --link --chip=0x44021400 -O1 --print=report %s | FileCheck %s

// Lanes that meet wait for each other in an instruction of its own, which those
// that have stored their number don't need.
kernel void limited(global int *to, int n) {
  const int i = get_global_id(0);
  if (i < n)
    to[i] = i;
}
// CHECK: {{] stg}}
// CHECK-NOT: nop
// CHECK: end;
// CHECK: (jp)nop;
// CHECK: end;
