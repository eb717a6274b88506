// Signed integers must not overflow, so that early-cse simplifies the comparison. The expected
// results are those of wrapping, so this pass has to be named. The printed command shows its change.
// RUN: rm -rf %t && mkdir -p %t/expected && cp %s %t/wraps.cl
// RUN: echo '{"kernels": [{"file": "wraps.cl", "kernel": "wraps", "global": [4], "local": [4], "args": [{"kind": "buffer", "type": "int", "count": 4, "access": "out"}, {"kind": "value", "type": "int", "init": ["values", 7]}]}]}' > %t/index.json
// RUN: printf 'arg 0 int 4\n00000000 00000000 00000000 00000000\n' > %t/expected/wraps.txt
// RUN: sh -c 'KCLC_BUILD_DIR=$(dirname "$0") exec "$@"' %libkclc %S/../../../scripts/find-pass %t --options=-O0 > %t/named
// RUN: FileCheck %s < %t/named
// RUN: tail -1 %t/named | not bash | FileCheck %s --check-prefix=CHANGE
// CHECK:      wraps.txt: line 2: expected 00000000 (0), got 00000001 (1)
// CHECK-NEXT: turns wrong with early-cse,
// CHECK-NEXT: without any one of these passes
// CHECK-NEXT: {{^  early-cse: a pass of LLVM$}}
// CHANGE: {{^-.*}} icmp sgt
kernel void wraps(global int *out, int n) {
  const int i = n + get_global_id(0);
  out[get_global_id(0)] = i + 0x7fffffff > i;
}
