// RUN: kclc --link --print=nothing '--link-options=-llvm -print-lsr-output -print-isel-input' %s 2>&1 | FileCheck %s
// CHECK: *** Code after LSR ***
// CHECK: define {{.*}} @k(
// CHECK: *** Final LLVM Code input to ISel ***
// CHECK: define {{.*}} @k(
kernel void k(global int *p) { *p = 1; }
