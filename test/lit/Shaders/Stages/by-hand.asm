// A compute shader in assembly, with declarations of all that a driver has to know.
// It raises each value to the power of scale.

// RUN: run-shader %s | FileCheck %s
// RUN: sed 's/Lx6/mk5/' %s > %t.asm && run-shader --chip=0x07020000 %t.asm | FileCheck %s
// CHECK: dst[0] = 0
// CHECK: dst[1] = 1
// CHECK: dst[63] = 250047
// CHECK: dst[127] = 2.04838e+06

dcl_archtype Lx6;
dcl_sm CS;
dcl_cs_threadgrouplocalx 64;
dcl_cs_threadgrouplocaly 1;
dcl_cs_threadgrouplocalz 1;
dcl_cs_threadlocalidreg 0;
dcl_cs_threadgroupidreg 192;
dcl_symbol src, [1], c0.x, uint32, uniform;
dcl_symbol dst, [1], c0.y, uint32, uniform;
dcl_symbol scale, [1], c0.z, float32, uniform;

  mov.u32u32 r0.y, sr48.x;
  (rpt2)nop;
  shl.b r0.y, r0.y, 6;
  (rpt2)nop;
  add.u r0.x, r0.x, r0.y;
  (rpt2)nop;
  shl.b r0.x, r0.x, 2;
  (rpt2)nop;
  add.u r0.y, c0.x, r0.x;
  add.u r0.x, c0.y, r0.x;
  mov.f32f32 r1.x, (1.0);
  mov.f32f32 r1.y, c0.z;
  mov.f32f32 r1.z, (-1.0);
  (rpt2)nop;
  ldg.f32 r0.z, g[r0.y], 1;
again:
  add.f r1.y, r1.y, r1.z;
  (sy)mul.f r1.x, r1.x, r0.z;
  (rpt1)nop;
  cmps.f.gt p0.x, r1.y, (0.0);
  (rpt5)nop;
  br p0.x, again;
  stg.f32 g[r0.x], r1.x, 1;
  end;
