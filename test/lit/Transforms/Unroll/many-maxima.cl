// A pragma requests eight copies of a loop with 256 maxima, each of which depends on all before it.
// There are four copies, and one for the remaining iterations.
// RUN: kclc --print=ir -DEND=end %s | grep -c 'call i32 @llvm.smax' | FileCheck %s --check-prefix=FEW
// FEW: 1280

// Full unrolling has no such limit, since no loop remains whose maxima would be analysed.
// RUN: kclc --print=ir -DEND=8 %s | grep -c 'call i32 @llvm.smax' | FileCheck %s --check-prefix=ALL
// ALL: 2048
kernel void most(global int *p, int end) {
  int most = 0;
  _Pragma("unroll 8") for (int i = 0; i < END; ++i)
    _Pragma("unroll") for (int j = 0; j < 256; ++j)
      most = max(most, p[j] ^ i);
  p[0] = most;
}
