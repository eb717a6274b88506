// RUN: kclc --link --chip=0x44021400 -O2 --print=report '--link-options=-llvm -enable-uniformity-transfer -print-after-all' %s 2>&1 | FileCheck %s

// With an option, instructions are marked if their result is uniform in the dispatch.
kernel void sums(global int *out, int a, local int *row) {
  const int id = get_global_id(0);
  out[id] = id + row[a];
}
// CHECK: IR Dump After KGPU Instruction selection
// CHECK: IADDrr {{.*}}, 1, debug-location
// CHECK: ISHLri {{.*}}, 2, 25769803777, debug-location
