// RUN: front-end %s | FileCheck %s --check-prefixes=CHECK,PLAIN
// RUN: front-end -unsafe-math -g -O0 %s | FileCheck %s --check-prefixes=CHECK,UNSAFE

kernel void k(global float *p, struct { int a[4]; } s) {
  p[0] = p[1] * p[2] + s.a[0];
}
// PLAIN: call float @llvm.fmuladd.f32(
// UNSAFE: fmul reassoc nsz arcp contract afn float {{.*}}, !dbg
// CHECK-NOT: optnone
// CHECK-NOT: noinline
// UNSAFE: "kgpu.attr"="kernel fast"
