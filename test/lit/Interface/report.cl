// The report of a program: properties for the runtime, code and statistics.
// RUN: kclc --print=report %s | FileCheck %s

kernel __attribute__((reqd_work_group_size(8, 4, 1))) void
scale(global float *data, constant float *factor, int2 size) {
  data[get_global_id(0)] *= factor[3];
}

// CHECK: "Compilation" : "succeeded",
// CHECK: "Number of kernels": "1",
// CHECK-NEXT: "Kernel[0]": {
// CHECK-NEXT: "Name": "scale",
// CHECK: "reqd_work_group_size[1]": "4",
// CHECK: "Argument[1]": {
// CHECK-NEXT: "Name": "factor",
// CHECK-NEXT: "Type name": "float*",
// CHECK: "Address qualifier": "constant",
// CHECK: "Name": "K720.0-app32",
// CHECK-NEXT: "Section Pavix device" : {
// CHECK: "local_id_reg register": "r{{[0-9]+.[xyzw]}}",
// CHECK: "Arg[0]": {
// CHECK-NEXT: "Name": "data",
// CHECK-NEXT: "Register used": "c{{[0-9]+.[xyzw]}}",
// CHECK: "Instruction stats": {
// CHECK-NEXT: "Main Body stats": {
// CHECK-NEXT: "All Instructions": { "num":"[[COUNT:[0-9]+]]"
// CHECK: == Disassembled machine code ==
// CHECK: {{^}}// report.cl:6:8
// CHECK-NEXT: //   data[get_global_id(0)] *= factor[3];
// CHECK-NEXT: //   ^
// CHECK-NEXT: 0{{[0-9]+}}[{{[0-9a-f]+}}x_{{[0-9a-f]+}}x] {{.+}};
// CHECK: - Instruction stats
// CHECK: - All Instructions:{{ +}}[[COUNT]],
// CHECK: - Full Registers  :
