// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s

// The address of the access to local memory is a multiply-add, which doesn't wait for the shift of
// the index, whose range is unknown. Global memory needs the shift.
kernel void scatter(global int *p, local int *l) {
  const int i = p[get_local_id(0)];
  l[i] = i;
  p[i] = l[0];
}
// CHECK: mad.s24 [[ADDRESS:r[0-9.a-z]+]], 4, [[I:r[0-9.a-z]+]], c
// CHECK: shl.b [[OFFSET:r[0-9.a-z]+]], [[I]], 2;
// CHECK: stl{{.*}} l[[[ADDRESS]]], [[I]]
// CHECK: stg{{.*}} + [[OFFSET]]]
