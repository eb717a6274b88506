// A vertex shader in assembly: the declarations specify its inputs and outputs.

// RUN: run-shader %s | FileCheck %s
// CHECK: place.xyzw[0] = -1.8 -3.6 0 1
// CHECK: place.xyzw[2] = -1.8 3.6 0 1
// CHECK: colour1.xy[0] = 0 0
// CHECK: colour1.xy[1] = 2 0
// CHECK: colour1.xy[2] = 0 2

dcl_archtype Lx6;
dcl_sm VS;
dcl_symbol corner0.xyzw, [1], r0.xyzw, float32, attribute;
dcl_symbol colour1.xy, [1], r1.xy, float32, attribute;
dcl_symbol place.xyzw, [1], r0.xyzw, float32, builtin_output, POSITION;
dcl_symbol colour1.xy, [1], r1.xy, float32, varying;
dcl_program_start main;

  end;
main:
  mul.f r0.x, r0.x, (2.0);
  mul.f r0.y, r0.y, (2.0);
  end;
