// Selects ray-tracing instructions: the registers of their operands, and the stack of a traversal,
// which remains in its registers from one step to the next.
// RUN: kclc --chip d220v1 -cl-std=CL2.0 --link --print report %s | FileCheck %s
// RUN: kclc --chip d220v1 -cl-std=CL2.0 --64 --link --print report %s | FileCheck %s
#pragma OPENCL EXTENSION cl_kstr_raytracing : enable

// CHECK: tree_traversal r2.x, {{r.*}}, r2.x, r
kernel void in_assembly(global uint16 *stack, global uint4 *ray) {
  uint16 s = *stack;
  uint hit;
  __asm__("tree_traversal %0.x, %1, %2.x, %3.x;\n\t(sy)nop"
          : "=r"(s), "=r"(hit)
          : "r"(s), "r"(*ray));
  *stack = s + hit;
}

// CHECK: ray_intersection r{{.*}}, [r{{.*}}], r{{.*}}, r{{.*}}, r
kernel void meet(global uint8 *out, global void *node, global float8 *ray,
                 uint k) {
  *out = kgpu_rtu(node, k, ray[k], 7);
}

// CHECK: mov.s32s32 r20.x, (r)
// CHECK: tree_traversal r20.x, r{{.*}}, r20.x, r
// CHECK: end;
kernel void start(global uint *out, global uint4 *v) {
  out[0] = kgpu_ttu(v[0].xyz, v[1], v[2], v[3].x, 1, 2, 0x8000).sc;
}

// CHECK-NOT: r20
// CHECK: tree_traversal r20.x, r{{.*}}, r20.x, r
// CHECK-NOT: r20
// CHECK: end;
kernel void walk(global uint *out, global void *stack, global uint4 *v,
                 uint k) {
  kgpu_ttu_init(stack);
  uint16 s = kgpu_ldraystk(stack);
  uint hits = 0;
  for (uint i = 0; i < k; ++i) {
    s = kgpu_ttu(s.s012, s.s3456, s.s789a, s.sb, v[i].x, v[i].y, 0x8000);
    if (s.sc == 7)
      break;
    hits += s.sc;
  }
  kgpu_straystk(stack, s.s012, s.s3456, s.s789a, s.sb);
  *out = hits;
}

// Two interleaved traversals share the registers, so the first stack is copied back.
// CHECK: tree_traversal r20.x
// CHECK: mov{{.*}} r20.x, {{(.r.)?}}r
// CHECK: tree_traversal r20.x
// CHECK: mov{{.*}} r20.x, {{(.r.)?}}r
// CHECK: tree_traversal r20.x
// CHECK: end;
kernel void take_turns(global uint16 *stacks, global uint4 *v) {
  uint16 a = stacks[0], b = stacks[1];
  a = kgpu_ttu(a.s012, a.s3456, a.s789a, a.sb, v[0].x, v[0].y, 0x8000);
  b = kgpu_ttu(b.s012, b.s3456, b.s789a, b.sb, v[1].x, v[1].y, 0x8000);
  a = kgpu_ttu(a.s012, a.s3456, a.s789a, a.sb, v[2].x, v[2].y, 0x8000);
  stacks[0] = a;
  stacks[1] = b;
}
