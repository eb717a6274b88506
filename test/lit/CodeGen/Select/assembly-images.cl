// An image operand of inline assembly is the index of its slot.
// RUN: kclc --link --print=report %s | FileCheck %s
// RUN: kclc --64 --link --print=report %s | FileCheck %s

// CHECK: == Disassembled machine code ==
// CHECK: mov.s32s32 {{.*}}, 1;
kernel void k(global int *p, read_only image2d_t a, read_only image2d_t b) {
  int slot;
  __asm__("mov.u32u32 %0, %1;" : "=r"(slot) : "r"(b));
  p[0] = slot;
}
