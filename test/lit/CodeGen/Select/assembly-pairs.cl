// A vector that is an operand several times needs its registers only once, also if the text accesses
// pairs of half registers as full ones.
// RUN: kclc --chip=0x44021400 --link --print=report %s | FileCheck %s
// RUN: kclc --chip=0x07020000 --64 --link --print=report %s | FileCheck %s

// CHECK: kernel words: {{[56]}} vec4 registers
kernel void words(global uint *out, global const uint16 *in, ushort2 h) {
  const uint16 v = in[get_global_id(0)];
  __asm__("add.u %0, %1.full, %2.s3;(rpt5)nop;add.u %0, %0, %3.s4;(rpt5)nop"
          : "=&r"(*out)
          : "r"(h), "r"(v), "r"(v));
}

// CHECK: kernel halves: {{[34]}} vec4 registers
kernel void halves(global uint *out, global const ushort16 *in) {
  const ushort16 v = in[get_global_id(0)];
  __asm__("add.u %0, %1.full, %2.s2.full;(rpt5)nop"
          : "=&r"(*out)
          : "r"(v), "r"(v), "r"(v), "r"(v));
}
