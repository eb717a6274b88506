// The Mandelbrot set: lanes leave the loop after different numbers of iterations.
// RUN: %program %s %t | FileCheck %s

// CHECK:      dst[0] = 5
// CHECK-NEXT: dst[1] = 5
// CHECK-NEXT: dst[63] = 50
// CHECK-NEXT: dst[64] = 50
// CHECK-NEXT: dst[127] = 5

kernel __attribute__((reqd_work_group_size(64, 1, 1)))
void mandelbrot(global float *src, global float *dst, float scale) {
  int i = get_group_id(0) * 64 + get_local_id(0), n = 0;
  float a = src[i] / 64 - 1.5f, b = scale / 16, x = 0, y = 0;
  while (n < 50 && x * x + y * y < 4) {
    float next = x * x - y * y + a;
    y = 2 * x * y + b;
    x = next;
    ++n;
  }
  dst[i] = n;
}
