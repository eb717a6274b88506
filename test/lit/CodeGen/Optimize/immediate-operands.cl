// RUN: kclc --link --chip=k810v1 -cl-std=CL2.0 --print=report %s | FileCheck %s
// RUN: kclc --link --chip=k810v1 -cl-std=CL2.0 "--link-options=-kstr-disable-signed-imm-in-alu3 -kstr-disable-ldst-sign-extend" --print=report %s | FileCheck --check-prefix=OFF %s

// CHECK: mad.s24 {{r.*}}, {{r.*}}, {{r.*}}, 7;
// CHECK: mad.s24 {{r.*}}, 100, {{r.*}}, {{r.*}};
// OFF: mad.s24 {{r.*}}, {{r.*}}, {{r.*}}, r
kernel void numbers(global int *out, global const int *in) {
  const int i = get_global_id(0), x = in[i], y = in[i + 1];
  out[i] = mad24(x, y, 7);
  out[i + 9] = mad24(x, 100, y);
}

// CHECK-NOT: cov.s16s32
// CHECK: ldib.s32.2d{{.*}}, hr
// OFF: cov.s16s32
// OFF: ldib.s32.2d{{.*}}, r
kernel void coordinates(global int *out, read_write image2d_t texels,
                        global const short2 *places) {
  const int i = get_global_id(0);
  out[i] = read_imagei(texels, convert_int2(places[i])).x;
}
