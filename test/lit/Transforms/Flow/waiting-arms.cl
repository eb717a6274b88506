// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s

// Each step of the arms waits for the one before, so that both together take no
// longer than one.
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
