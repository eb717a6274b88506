// A short program doesn't need to invalidate the instruction
// cache, so the encoder removes that instruction.
// RUN: kclc --chip=k610v1 --link --print=log %s
kernel void k(global int *p) {
  __asm__ volatile("mov %0, %1" : "=r"(p[1]) : "r"(p[0]) : "Errata#70");
}
