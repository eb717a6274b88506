// A pragma requests 16 copies of an iteration with 48 loops, which is too many: no unrolling.
// RUN: kclc --print=ir -DCOPIES=16 %s | grep -c 'load i32' | FileCheck %s --check-prefix=ONE
// ONE: {{^48$}}

// RUN: kclc --print=ir -DCOPIES=4 %s | grep -c 'load i32' | FileCheck %s --check-prefix=FEW
// FEW: {{^192$}}
#define TEXT(X) #X
#define UNROLL(N) _Pragma(TEXT(unroll N))
kernel void sums(global int *out, global const int *in, int end) {
  UNROLL(COPIES) for (int i = 0; i < 48; ++i) {
    int sum = 0;
    _Pragma("unroll") for (int j = 0; j < 48; ++j)
      _Pragma("unroll 1") for (int k = 0; k < end; ++k)
        sum ^= in[i * j + k];
    out[i] = sum;
  }
}
