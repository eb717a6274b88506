// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s

// If-conversion: each operation in the arms waits for the previous
// one, so that both arms together take no longer than one.
kernel void gamma(global float *p) {
  const float x = p[get_global_id(0)];
  float y;
  if (x > 0.003f)
    y = 1.055f * native_powr(x, 1 / 2.4f) - 0.055f;
  else
    y = ((x * 12.92f + 0.5f) * x + 0.25f) * x;
  p[get_global_id(0)] = y;
}
// CHECK: log2
// CHECK-NOT: br {{!?}}p0
// CHECK-NOT: jump
// CHECK: sel.b
// CHECK: stg
