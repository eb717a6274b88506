// Misspelt options are reported, and old command lines still work.
// RUN: kclc --link --print=log -kstr-inline-threshold=abc '--link-options= -llvm -print-after=kgpu-pre-latncy' %s 2>&1 | FileCheck %s
// CHECK: warning: 'abc' after -kstr-inline-threshold= counts as 0
// CHECK: warning: -print-after: no pass is called 'kgpu-pre-latncy'
// RUN: not kclc '--link-options= -llvm -disable-localize-globals=maybe' %s 2>&1 | FileCheck %s --check-prefix=VALUE
// VALUE: '-disable-localize-globals=maybe'
// RUN: not run-shader --hed=%s 2>&1 | FileCheck %s --check-prefix=TOOL
// TOOL: unknown option '--hed=

kernel void k() {}
