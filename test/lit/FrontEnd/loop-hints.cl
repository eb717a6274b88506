// RUN: kclc --print=ir -O0 %s | FileCheck %s

// Both numbers are constant expressions. Option 0 is whether to unroll.
enum { Off, On };
kernel void hints(global int *p, int n) {
  __attribute__((loop(0, Off))) for (int i = 0; i < n; ++i) p[i] = i;
  __attribute__((loop(0, (1)))) for (int i = 0; i < n; ++i) p[i] = i;
  __attribute__((unroll((On), 1 + 2))) for (int i = 0; i < n; ++i) p[i] = i;
  __attribute__((__unroll__(5))) for (int i = 0; i < n; ++i) p[i] = i;
}
// CHECK: !{!"llvm.loop.unroll.disable"}
// CHECK: !{!"llvm.loop.unroll.count", i32 2147483647}
// CHECK: !{!"llvm.loop.unroll.count", i32 3}
// CHECK: !{!"llvm.loop.unroll.count", i32 5}

// Messages name the hint as the source does, and no macro.
// RUN: not kclc -DWRONG %s 2>&1 | FileCheck --check-prefix=WRONG --implicit-check-not=macro %s
#ifdef WRONG
kernel void wrong(int n) {
  __attribute__((unroll(1, 4))) int x = 3;
  __attribute__((loop(1, n))) for (int i = 0; i < n; ++i) x += i;
}
#endif
// WRONG: unknown attribute 'unroll' ignored
// WRONG: 'loop' attribute requires an integer constant
