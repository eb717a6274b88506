// RUN: kclc --link --chip=k810v1 --print=report %s | FileCheck %s
// RUN: kclc --link --chip=k810v1 --link-options=-kstr-disable-mixed-precision-mad32 --print=report %s | FileCheck --check-prefix=OFF %s
// RUN: kclc --link --chip=k720v1 --print=report %s | FileCheck --check-prefix=OLDER %s
#pragma OPENCL EXTENSION cl_khr_fp16 : enable

// OFF-NOT: mad.m32

// CHECK-NOT: cov.f16f32
// CHECK: mad.m32.f32f16f32 {{r.*}}, {{r.*}}, {{hr.*}}, {{r.*}};
kernel void product(global float *out, global half *h) {
  const int i = get_global_id(0);
  out[i] = (float)h[i] * out[i + 1] + out[i + 2];
}

// The constant register can't be the second source.
// CHECK: mad.m32.f32f16f32 {{r.*}}, (1.0), {{hr.*}}, c20.{{.}};
kernel void sum(global float *out, global half *h, float y) {
  const int i = get_global_id(0);
  out[i] = y + h[i];
}

// The comparison uses the converted value, too, so the conversion isn't folded.
// CHECK: cov.f16f32
// CHECK-NOT: mad.m32
// CHECK: mad.f32 {{.*}}(1.0)
kernel void other_reader(global float *out, global half *h) {
  const int i = get_global_id(0);
  const float x = h[i];
  out[i] = x + out[i + 1];
  out[i + 7] = x > out[i + 2];
}

// An addition can convert its result, ABSNEG can't.
// CHECK-NOT: absneg
// CHECK: add.f r{{.*}}, (abs)hr{{.*}}, (neg)h(0.0);
kernel void sign(global float *out, global half *h) {
  const int i = get_global_id(0);
  out[i] = fabs(h[i]);
}

// On older chips, both factors have to be halves.
// CHECK: mad.m32.f16f16f32
// OLDER: mad32.f16 r{{.*}}, hr{{.*}}, hr{{.*}}, r{{.*}};
kernel void halves(global float *out, global half *h) {
  const int i = get_global_id(0);
  out[i] = (float)h[i] * (float)h[i + 1] + out[i + 2];
}
