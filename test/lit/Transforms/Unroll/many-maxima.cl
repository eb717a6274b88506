// A pragma asks for eight copies of a loop with 256 maxima. Each would be a maximum of
// all before it: there are four copies, and one for what is left.
// RUN: kclc --print=ir -DEND=end %s | grep -c 'call i32 @llvm.smax' | FileCheck %s --check-prefix=FEW
// FEW: 1280

// Nobody asks for them where all iterations are copies, and no loop is left.
// RUN: kclc --print=ir -DEND=8 %s | grep -c 'call i32 @llvm.smax' | FileCheck %s --check-prefix=ALL
// ALL: 2048
kernel void most(global int *p, int end) {
  int most = 0;
  _Pragma("unroll 8") for (int i = 0; i < END; ++i)
    _Pragma("unroll") for (int j = 0; j < 256; ++j)
      most = max(most, p[j] ^ i);
  p[0] = most;
}
