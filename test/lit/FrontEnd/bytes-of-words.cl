// Bytes are copied as words if the type of the kernel's parameter implies that alignment.
// RUN: kclc --print=ir %s | FileCheck %s

// CHECK-LABEL: @words(
// CHECK: load <16 x i8>, {{.*}} align 4
// CHECK: store <16 x i8> {{.*}} align 4
kernel void words(global const int *from, global int *to) {
  const int i = get_global_id(0);
  vstore16(vload16(i, (global const uchar *)from), i, (global uchar *)to);
}

// CHECK-LABEL: @bytes(
// CHECK: load <16 x i8>, {{.*}} align 1
// CHECK: store <16 x i8> {{.*}} align 1
kernel void bytes(global const uchar *from, global uchar *to) {
  const int i = get_global_id(0);
  vstore16(vload16(i, from), i, to);
}
