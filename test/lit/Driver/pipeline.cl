// The optimised module must not contain lookup tables and
// calls of C library functions, which the GPU doesn't support.
// RUN: kclc %s | FileCheck %s
// RUN: kclc %s -O3 --64 | FileCheck %s
// RUN: kclc %s -O0 -no-inline | FileCheck %s --check-prefix=O0
// RUN: not kclc %s -DRECURSION 2>&1 | FileCheck %s --check-prefix=RECURSION
// RUN: not kclc %s -DRECURSIVE_KERNEL 2>&1 | FileCheck %s --check-prefix=KERNEL

// CHECK: @__kstr_gShaderLang = weak {{.*}}constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
// CHECK-NEXT: @__kstr_gChipID = weak {{.*}}constant i32 117571584, align 4
// CHECK-NOT: @switch.table
// CHECK-NOT: @llvm.mem

static int helper(int i) {
  switch (i) {
  case 0: return 17;
  case 1: return 4;
  case 2: return 99;
  case 3: return 5;
  case 4: return 42;
  default: return 0;
  }
}

// CHECK-LABEL: define {{.*}}spir_kernel void @choose(
// CHECK-NOT: alloca
// CHECK-NOT: call
// CHECK: ret void
// O0-LABEL: define {{.*}}spir_kernel void @choose(
// O0: alloca
// O0: call {{.*}}@helper(
kernel void choose(global int *p) { *p = helper(*p); }

// CHECK-LABEL: define {{.*}}spir_kernel void @clear(
// CHECK: br i1
// CHECK: ret void
kernel void clear(global int *p, int n) {
  for (int i = 0; i < n; ++i)
    p[i] = 0;
}

#ifdef RECURSION
// RECURSION: Illegal recursion detected in OpenCL program.
// RECURSION-NEXT: pipeline.cl:[[#@LINE+3]]:5: 'odd' calls 'even', which leads back to it
int odd(int i);
int even(int i) { return i ? odd(i - 1) : 1; }
int odd(int i) { return i ? !even(i) * i : 0; }
kernel void recurse(global int *p) { *p = even(*p); }
#elif defined(RECURSIVE_KERNEL)
// KERNEL: pipeline.cl:[[#@LINE+1]]:13: 'count' calls itself
kernel void count(global int *p, int n) { if (n) count(p, n - 1); }
#endif
