// A null pointer is null in every address space, so that a comparison needs no cast.
// RUN: kclc --64 -cl-std=CL2.0 --print=ir %s | FileCheck %s
// CHECK-LABEL: @null_pointer(
// CHECK-NOT: addrspacecast
// CHECK: icmp eq i32 addrspace(1)* %{{.*}}, null
// CHECK-NOT: addrspacecast
// CHECK: ret void
kernel void null_pointer(global const int *from, global int *to) {
  const int *p = from + from[0];
  if (p)
    *to = *p;
}
