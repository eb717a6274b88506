// RUN: kclc --print=nothing '--link-options=-llvm -print-after=kgpu-early-promotion -print-module-scope' %s 2>&1 | sed 1d > %t.ll
// RUN: FileCheck --check-prefix=BEFORE %s < %t.ll
// RUN: kclc --print=nothing '--link-options=-llvm -print-after=instcombine' %s 2>&1 | FileCheck %s
// RUN: kclc-opt -chip=k720v1 -run=instcombine %t.ll | FileCheck %s
// RUN: kclc-llc -chip=k720v1 -run-pass=instcombine %t.ll | FileCheck %s

// Running a pass of the tools on a dump of the library has the same result: they fold constants as
// the GPU does, which has no denormal numbers.
#ifndef LOOP
kernel void sum(global float *out) {
  float least = 1.4e-45f;
  *out = least + least;
}
#endif
// BEFORE: fadd float 0x36A0000000000000, 0x36A0000000000000
// CHECK: store float 0.000000e+00

// Passes have the same options as in the library: GVN doesn't analyse memory dependences in loops
// here, so both loads remain.
// RUN: kclc --print=nothing '--link-options=-llvm -print-before=gvn -print-module-scope' -DLOOP %s 2>&1 | sed 1d > %t.loop.ll
// RUN: kclc-opt -chip=k720v1 -run=gvn %t.loop.ll | FileCheck --check-prefix=LOOP %s
// LOOP: phi i32
// LOOP: load i32
// LOOP: load i32
// LOOP: store i32

// The code generator has the same options, too, and constant registers for literals.
// RUN: kclc --link --print=nothing '--link-options=-llvm -print-before=kgpu-global-packing -print-module-scope' -DLOOP %s 2>&1 | sed 1d > %t.linked.ll
// RUN: kclc --link --print=nothing '--link-options=-llvm -print-after=kgpu-post-latency' -DLOOP %s 2>&1 | sed -nE 's/ ::.*//; s/( \((nop.|sy|ss|jp)\)| rpt=[^ ]*)+$//; /^  [$A-Z]/p' > %t.library
// RUN: kclc-llc -chip=k720v1 -linked -print-after=kgpu-post-latency %t.linked.ll 2>&1 >/dev/null | sed -n 's/ ::.*//; /^  [$A-Z]/p' | diff %t.library -
// RUN: FileCheck --check-prefix=REGISTER %s < %t.library
// REGISTER: XOR{{.*}} $xc
#ifdef LOOP
kernel void sums(global int *out, global const int *in, int n) {
  for (int i = 0; i < n; ++i)
    *out += in[i] ^ 123456;
}
#endif
