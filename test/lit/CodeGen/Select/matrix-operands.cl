// The rows of a matrix are operands in constant registers: they aren't loaded from memory, and no
// preamble copies them to other registers.
// RUN: kclc --link --chip=k610v1 --64 -O3 --print=report %s | FileCheck %s
// RUN: kclc --link --chip=k720v1 -O3 --print=report %s | FileCheck %s
// RUN: kclc --link --chip=0x44021400 --64 -O3 --print=report %s | FileCheck %s

// CHECK: == Disassembled machine code ==
// CHECK-NOT: {{shps|ldg|ldc|stc}}
// CHECK: ldg.a.f32 {{.*}}, 4;
// CHECK-NOT: {{shps|ldg|ldc|stc}}
// CHECK: mad.f32 {{.*}}c{{[0-9]+}}
// CHECK-NOT: {{shps|ldg|ldc|stc}}
// CHECK: end;
kernel void transform(global float4 *out, global const float4 *in,
                      constant float4 *m) {
  float4 v = in[get_global_id(0)];
  out[get_global_id(0)] = m[0] * v.x + m[1] * v.y + m[2] * v.z + m[3] * v.w;
}
