// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s --implicit-check-not=getbit

// Rows and columns have one test each, and 16 branches use them in pairs. If each test occupied a
// predicate register from there on, some would be saved as bits.
kernel void window(int rows, int cols, global const float4 *a, global float4 *b,
                   float4 outside) {
  const int x = get_global_id(0) - 1, y = get_global_id(1) - 1;
  float4 v[16], sum = 0;
#pragma unroll
  for (int i = 0; i < 4; i++)
#pragma unroll
    for (int j = 0; j < 4; j++)
      v[i * 4 + j] = x + j >= 0 && x + j < cols && y + i >= 0 && y + i < rows
                         ? a[(y + i) * cols + x + j]
                         : outside;
  for (int i = 0; i < 16; i++)
    sum += v[i] * i;
  b[(y + 1) * cols + x + 1] = sum;
}
// CHECK: ldg
