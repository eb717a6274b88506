// A short program needs no invalidation of the instruction cache: the encoder
// takes it out again.
// RUN: kclc --chip=k610v1 --link --print=log %s
kernel void k(global int *p) {
  __asm__ volatile("mov %0, %1" : "=r"(p[1]) : "r"(p[0]) : "Errata#70");
}
