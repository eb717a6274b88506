// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s

// An address doesn't wait for the global id.
kernel void scaled_id(global int *p) { p[get_global_id(0)] = 1; }
// CHECK: mad.s24 [[INDEX:r[0-9.a-z]+]], 4, r0.x, r
// CHECK: stg{{.*}} + [[INDEX]]]

// Nor does one in local memory for the shift of its index.
kernel void local_index(global int *p, local int *l) {
  const int i = p[get_local_id(0)];
  l[i] = i;
}
// CHECK: mad.s24 [[ADDRESS:r[0-9.a-z]+]], 4, [[I:r[0-9.a-z]+]], c
// CHECK: stl{{.*}} l[[[ADDRESS]]], [[I]]

// A product takes along what is added to it.
kernel void digits(global int *p) { p[2] = p[0] * 1000 + p[1]; }
// CHECK: mad.u16
// CHECK: madsh.m16 [[SUM:r[0-9.a-z]+]],
// CHECK: stg{{.*}}, [[SUM]]

// The second sum reads the first one as late as it can.
kernel void floats(global float *p) { p[3] = p[0] + p[1] + p[2]; }
// CHECK: add.f [[FIRST:r[0-9.a-z]+]],
// CHECK: mad.f32 {{r[0-9.a-z]+}}, (1.0), {{r[0-9.a-z]+}}, [[FIRST]]
