// Old programs declare these functions themselves.
// RUN: kclc --print=report -cl-std=CL2.0 %s | FileCheck %s
// CHECK: "Build log" :"Pass"
// CHECK-COUNT-3: ldg.s8
#define QUERY global char *__attribute__((overloadable))
QUERY __gpu_get_kek_device_queue_reg(void);
QUERY __gpu_get_kek_event_queue_reg(void);
QUERY __gpu_get_kek_event_profiling_buffer_reg(void);
bool __kgpu_with_fp16_denorm_support(void);
kernel void queues(global int *out) {
  out[0] = *__gpu_get_kek_device_queue_reg();
  out[1] = *__gpu_get_kek_event_queue_reg();
  out[2] = *__gpu_get_kek_event_profiling_buffer_reg();
  out[3] = __kgpu_with_fp16_denorm_support();
}
