// RUN: kclc --print=ir -O0 %s | FileCheck %s

kernel void hints(global int *p, int n) {
  __attribute__((loop(0, 0))) for (int i = 0; i < n; ++i) p[i] = i;
  __attribute__((loop(0, 1))) for (int i = 0; i < n; ++i) p[i] = i;
  __attribute__((unroll(1, 3))) for (int i = 0; i < n; ++i) p[i] = i;
  __attribute__((__unroll__(5))) for (int i = 0; i < n; ++i) p[i] = i;
}
// CHECK: !{!"llvm.loop.unroll.disable"}
// CHECK: !{!"llvm.loop.unroll.enable"}
// CHECK: !{!"llvm.loop.unroll.count", i32 3}
// CHECK: !{!"llvm.loop.unroll.count", i32 5}
