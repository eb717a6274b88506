// An ELF object has symbols for the functions, and line tables.
// RUN: kclc -g --print ir %s | kclc-llc -filetype=obj > %t.o
// RUN: llvm-readobj --file-headers --symbols %t.o | FileCheck %s
// RUN: llvm-dwarfdump --debug-line %t.o 2>&1 | FileCheck %s --check-prefix=LINES

// CHECK: Class: 32-bit
// CHECK: Machine: 0xC9
// CHECK: Name: first
// CHECK-NEXT: Value: 0x0
// CHECK-NEXT: Size: [[#%u,SIZE:]]
// CHECK: Name: second
// CHECK-NEXT: Value: 0x[[#%X,SIZE]]

// LINES: {{^}}0x0000000000000000 [[#@LINE+1]]
kernel void first(global float *p) {
  // LINES: [[#@LINE+1]] {{.*}}
  p[get_global_id(0)] *= 2;
}

// LINES: 0x00000000000000[[#%x,]] [[#@LINE+1]]
kernel void second(global float *p) { p[0] = 1; }
