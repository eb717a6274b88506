// Each work-item reads columns. After transposing the array, these are rows, and one access loads
// four elements. The results are the same.
// RUN: rm -rf %t && mkdir %t && cp %S/Inputs/transposed.json %t/index.json
// RUN: kclc --print=ir -O3 %s > %t/plain.ll
// RUN: kclc-opt -run=mat,instcombine %t/plain.ll > %t/transposed.ll
// RUN: FileCheck %s < %t/transposed.ll
// RUN: llvm-as %t/plain.ll && llvm-as %t/transposed.ll
// RUN: run-kernels %t %t/out --chip=0x07020000 && cmp %t/out/plain.txt %t/out/transposed.txt

// CHECK: store float {{.*}}, float addrspace(3)*
// CHECK: or i32 {{.*}}, 1{{$}}
// CHECK: or i32 {{.*}}, 2{{$}}
kernel __attribute__((reqd_work_group_size(16, 16, 1)))
void columns(global float *out, global const float *in) {
  local float tile[16][16];
  int x = get_local_id(0), y = get_local_id(1);
  tile[y][x] = in[16 * y + x];
  barrier(CLK_LOCAL_MEM_FENCE);
  float s = 0;
  for (int k = 0; k < 16; ++k)
    s = s * 0.5f + tile[k][y];
  for (int k = 0; k < 16; ++k)
    s = s * 0.5f + tile[k][y ^ 1];
  out[16 * y + x] = s + tile[x][y];
}
