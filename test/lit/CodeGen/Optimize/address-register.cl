// RUN: kclc --link --print=report -O3 %s | FileCheck %s

// All components of a row are loaded with one value of the address register.
constant float4 rows[8] = {{1, 2, 3, 4}, {5, 6, 7, 8}, {2, 3, 4, 5},
                           {3, 4, 5, 6}, {4, 5, 6, 7}, {6, 7, 8, 9},
                           {7, 8, 9, 1}, {8, 9, 1, 2}};

kernel void look_up(global float4 *out, global const uint *in) {
  const size_t i = get_global_id(0);
  out[i] = rows[in[i] & 7];
}
// CHECK: mova a0, hr
// CHECK-NOT: mova a0
// CHECK: stg
