// Other front ends represent the attributes of a kernel as calls.
// RUN: kclc --print=report %s | FileCheck %s
// CHECK: "reqd_work_group_size[0]": "8",
// CHECK: "reqd_work_group_size[1]": "4",

void __HW_reqd_work_group_size(uint, uint, uint);
void __HW_work_group_size_hint(uint, uint, uint);
void __HW_vec_type_hint(uint);
void __kgpu_sf_nop_sync_for_func_enable(void);

kernel void scale(global float *data) {
  __HW_reqd_work_group_size(8, 4, 1);
  __HW_work_group_size_hint(8, 4, 1);
  __HW_vec_type_hint(49);
  data[get_global_id(0)] *= 3;
}

// Waits before each instruction.
// CHECK: == Disassembled machine code ==
kernel void idle(global float *data) {
  __kgpu_sf_nop_sync_for_func_enable();
  *data = 1;
}
