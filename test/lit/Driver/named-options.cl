// Named options that disable a pass, or replace it with another one.
// RUN: kclc --link --print=log '--link-options= -run-prelink-opt-pass -llvm -print-after=loop-reduce,memcpyopt,early-cse,gvn' %s 2>&1 | FileCheck %s
// RUN: kclc --link --print=log '--link-options= -run-prelink-opt-pass -llvm -print-after=loop-reduce,memcpyopt,early-cse,gvn -disable-postinc -memcpy-opt=false -use-gvn-after-vectorization' %s 2>&1 | FileCheck %s --check-prefix=OTHER
// CHECK: MemCpy Optimization
// CHECK: Early CSE
// CHECK: Loop Strength Reduction
// OTHER-NOT: MemCpy Optimization
// OTHER-NOT: Loop Strength Reduction
// OTHER: Global Value Numbering
// OTHER-NOT: Loop Strength Reduction


// Another name of an LLVM option, which keeps variables in memory throughout a loop.
// RUN: kclc -O0 --print=nothing --output=%t %s
// RUN: kclc --link --print=log '--link-options=-O3 -run-prelink-opt-pass -llvm -print-after=licm -disable-localize-globals=false' %t 2>&1 | FileCheck %s --check-prefix=REGISTER
// RUN: kclc --link --print=log '--link-options=-O3 -run-prelink-opt-pass -llvm -print-after=licm -disable-licm-promotion=0 -disable-localize-globals' %t 2>&1 | FileCheck %s --check-prefix=MEMORY
// REGISTER:     ; Loop:
// REGISTER-NOT: store
// REGISTER:     ; Exit blocks
// MEMORY:       ; Loop:
// MEMORY:       store
// MEMORY:       ; Exit blocks

// Scalars are promoted to registers even without the pass that splits structures.
// RUN: kclc --link --print=report '--link-options=-O3 -run-prelink-opt-pass -llvm -disable-scalarrepl' %t | FileCheck %s --check-prefix=SCALARS
// SCALARS-NOT: {{ldp|stp}}

// Accepted without effect, with any value.
// RUN: kclc --link --print=log '--link-options= -llvm -disableIB -IBTPCost=7 --bb36-vectorize-max-iter=3 -no-ll=0' %s
// RUN: not kclc --link --print=log '--link-options= -llvm -no-such-option' %s

kernel void sum(global int *restrict to, global const int *from, int n) {
  for (int i = 0; i < n; ++i)
    *to += from[i] * i;
}
