// RUN: kclc --link --chip=0x44021400 -O2 --print=report %s | FileCheck %s

// The loop increments while its branch waits, not while its load is pending: other waves can
// execute during that time.
kernel void length(global const char *s, global int *n) {
  int i = 0;
  while (s[i])
    ++i;
  *n = i;
}
// CHECK: ldg
// CHECK: (sy)cmps.s.eq p0.x
// CHECK: add.s
// CHECK: br
