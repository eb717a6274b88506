// RUN: kclc --link --64 --chip=0x44021400 -O2 --print=report %s | FileCheck %s

// Each indexed load defines only its component of a
// vector, and one instruction stores all of them.
kernel void gather(global uint4 *out, global const uint *in, uint a) {
  const uint i = get_global_id(0);
  out[i] = (uint4)(a, in[i], a + 1, in[i + 3]);
}
// CHECK: ldg.a.u32 r[[N:[0-9]+]].x, g[{{.*}}], 1;
// CHECK: ldg.a.u32 r[[N]].z, g[{{.*}}], 1;
// CHECK: stg.a.s32 g[c{{.*}} + r{{.*}}], r{{.*}}.w, 4;
