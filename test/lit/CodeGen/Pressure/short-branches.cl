// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s
// RUN: kclc --link --chip=0x44021400 --print=report %s \
// RUN:   --link-options="-llvm -pre-ra-cc-hoist=0" | FileCheck %s --check-prefix=OFF

// If-conversion: all lanes compute both sides of
// a divergent branch, and a select replaces it.
kernel void mix(global uint *p) {
  const uint i = get_global_id(0);
  uint v = p[i];
  if (v > i)
    v = ((v << 3 ^ i) + (v >> 5 | 9) & 0xffff) - i;
  else
    v = ((v >> 2 | i) - (v << 7 & 77) ^ 0x1111) + i;
  p[i] = v;
}
// CHECK-NOT: {{ }}br
// CHECK: sel.b32
// CHECK-NOT: {{ }}br
// CHECK: {{ }}end
// OFF: {{ }}br
