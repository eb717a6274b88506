// The values are added up before the loop runs where the chip has too few
// registers to keep them all, with enough waves, until the sum is written.
// RUN: kclc --chip=k610v1 --print=report %s | FileCheck %s --check-prefix=FEW
// RUN: kclc --chip=0x44021400 --print=report %s | FileCheck %s --check-prefix=MANY
// FEW: Full Registers : {{[0-9]$}}
// MANY: Full Registers : {{1[0-9]$}}
#define X4(N) in[id + N] * 3 + in[id + N + 64] * 5 + in[id + N + 128] * 7 + in[id + N + 192]
#define X16(N) X4(N) + X4(N + 256) + X4(N + 512) + X4(N + 768)
kernel void f(global float *out, global const float *in, global const int *next, int n) {
  const int id = get_global_id(0);
  const float sum = X16(0) + X16(1024) + X16(2048) + X16(3072);
  int place = id;
  for (int i = 0; i < n; ++i)
    place = next[place];
  out[id] = sum;
  out[id + 64] = place;
}
