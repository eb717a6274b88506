// Compound literals are variables of the function, with a
// private address, and so are arrays in the result of a call.
// RUN: kclc -cl-std=CL1.1 --print=ir %s | FileCheck %s
// RUN: kclc -cl-std=CL1.2 --print=ir %s | FileCheck %s
// RUN: kclc -cl-std=CL3.0 --print=ir %s | FileCheck %s
typedef struct {
  int a, b;
} pair;

static int join(const pair *p) { return p->a * 100 + p->b; }
static int last(const int *p, int count) { return p[count - 1]; }

// CHECK-LABEL: spir_kernel void @sums(
// CHECK: store i32 2306, i32 addrspace(1)* %0
kernel void sums(global int *out) {
  pair *kept = &(pair){7, 1};
  kept->a += 5;
  kept->b += join(&(pair){4, 3});
  int (*rows)[2] = (int[][2]){{1, 2}, {3, 4}};
  *out = join(kept) + last((int[]){1, 2, 698}, 3) + rows[1][1];
}

typedef struct {
  int first, rows[2][3];
} table;

static table fill(int n) {
  const table t = {n, {{n, 2, 3}, {4, 5, n + 6}}};
  return t;
}

// CHECK-LABEL: spir_kernel void @members(
// CHECK: store i32 1345, i32 addrspace(1)* %0
kernel void members(global int *out) {
  int (*const rows)[3] = fill(7).rows;
  *out = last(fill(7).rows[1], 3) * 100 + last((fill(4).rows)[0], 3) * 10 + fill(9).rows[1][1] +
         10 * (sizeof(fill(1).rows) == sizeof(*rows) * 2);
}
