// RUN: kclc --link --print=report %s | FileCheck %s

// Row N of a constant table begins at register 4 * N, which takes a single shift.
// CHECK:     ldg.a
// CHECK-NOT: shr
// CHECK:     shl.b [[AT:h?r[0-9.a-z]+]], {{.*}}, 2;
// CHECK:     mova a0, [[AT]]
constant float4 table[4] = {(float4)(1, 2, 3, 4), (float4)(5, 6, 7, 8),
                            (float4)(9, 1, 2, 3), (float4)(4, 5, 6, 7)};
kernel void row(global float4 *restrict out, global const int *restrict in) {
  const int i = get_global_id(0);
  out[i] = table[in[i] & 3];
}
