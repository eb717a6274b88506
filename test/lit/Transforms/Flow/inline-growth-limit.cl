// A call isn't inlined if it would bring hundreds of others, however short its callee is. A long
// function is inlined if its constant arguments make it short.
// RUN: kclc --print=ir %s | FileCheck %s
#define FIVE(F, X) (F(X) ^ F(X + 1) ^ F(X * 3) ^ F(X - 7) ^ F(X / 5))
#define HASH(X) X = X * 5 ^ X >> 3, X = X * 7 ^ X >> 5, X = X * 9 ^ X >> 7;
#define LONG(X) HASH(X) HASH(X) HASH(X) HASH(X) HASH(X) HASH(X) HASH(X) HASH(X)

static int level0(int x) { return x * x + 3; }
static int level1(int x) { return FIVE(level0, x); }
static int level2(int x) { return FIVE(level1, x); }
static int level3(int x) { return FIVE(level2, x); }
static int level4(int x) { return FIVE(level3, x); }
static int level5(int x) { return FIVE(level4, x); }
static int level6(int x) { return FIVE(level5, x); }

// CHECK-LABEL: spir_kernel void @levels(
// CHECK: call {{.*}}i32 @level
kernel void levels(global int *p) { *p = level6(*p) + level6(p[1]); }

static int either(int x, int mode) {
  if (mode) {
    LONG(x) LONG(x) LONG(x) LONG(x)
  }
  return x * mode + 1;
}
#define ALL(X) FIVE(either0, X) + FIVE(either0, -X) + FIVE(either0, 9 - X)
#define either0(X) either(X, 0)

// CHECK-LABEL: spir_kernel void @constants(
// CHECK-NOT: call {{.*}}i32 @either
// CHECK: ret void
kernel void constants(global int *p) { *p = ALL(p[1]) + ALL(p[2]) + ALL(p[3]); }
