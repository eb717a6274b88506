// Casts of operands that aren't numbers, or have no size, and functions in place of pointers:
// without a check, Clang would crash.
// RUN: not kclc -cl-std=CL2.0 --print log %s 2>&1 | FileCheck %s
struct unknown;
void none(void);

enum { Nearest = 2 };
kernel void sample(read_only image2d_t image, global float4 *p) {
  p[0] = read_imagef(image, Nearest, (int2)(0));
  p[1] = read_imagef(image, (CLK_FILTER_NEAREST), (int2)(0));
  // CHECK-NOT: :[[#@LINE-2]]:
}

void f(global float *p, global struct unknown *u) {
  float4 of_pointer = (float4)(p);
  // CHECK: [[#@LINE-1]]:23: error: invalid conversion between vector type 'float4' (vector of 4 'float' values) and scalar type '__global float *'
  void (^block)(void) = ^{};
  of_pointer = (__typeof__(of_pointer))((block));
  // CHECK: [[#@LINE-1]]:16: error: invalid conversion between vector type
  float4 of_several = (float4)(((float2)(1, 2)), 3, 4);
  // CHECK-NOT: :[[#@LINE-1]]:
  int words = __builtin_astype(*u, int);
  // CHECK: [[#@LINE-1]]:15: error: invalid reinterpretation of '__global struct unknown' as 'int'
  words = __builtin_astype(none(), int);
  // CHECK: [[#@LINE-1]]:11: error: invalid reinterpretation of 'void' as 'int'
  words = __builtin_astype(sin, int);
  // CHECK: [[#@LINE-1]]:28: error: reference to overloaded function could not be resolved
  words = (int4)(1) && (int4)(2);
  // CHECK: [[#@LINE-1]]:9: error: assigning to 'int' from incompatible type
  // CHECK-NEXT: words =
  // CHECK-NEXT: {{^}}        ^ ~~~~~~~~~~~~~~~~~~~~~{{$}}
}

float weight(int i);
int form(int i);
float blur(global float *w, int i);

void misspelled(global float *p, int count) {
  blur(weights, 1);
  // CHECK: [[#@LINE-1]]:8: error: use of undeclared identifier 'weights'{{$}}
  p = weights;
  // CHECK: [[#@LINE-1]]:7: error: use of undeclared identifier 'weights'{{$}}
  global float *first = weights;
  // CHECK: [[#@LINE-1]]:25: error: use of undeclared identifier 'weights'{{$}}
  count = fom;
  // CHECK: [[#@LINE-1]]:11: error: use of undeclared identifier 'fom'{{$}}
  blur(p, counts);
  // CHECK: [[#@LINE-1]]:11: error: use of undeclared identifier 'counts'; did you mean 'count'?
  weights(1);
  // CHECK: [[#@LINE-1]]:3: note: did you mean 'weight'?
}
