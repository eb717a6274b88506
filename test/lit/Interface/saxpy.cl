// The kernels' machine code below its source lines, and nothing else.
// RUN: kclc --print=code %s | FileCheck %s --match-full-lines --strict-whitespace

kernel void saxpy(global float *y, global const float *x, float a) {
  int i = get_global_id(0);
  y[i] = a * x[i] + y[i];
}

kernel void clear(global int *p) { *p = 0; }

// CHECK-NOT:{{.}}
//      CHECK:kernel saxpy: {{.*}} vec4 registers, {{.*}} instructions
// CHECK-NEXT:saxpy.cl:5  int i = get_global_id(0);
// CHECK-NEXT:     0  {{.+}};
//      CHECK:saxpy.cl:6  y[i] = a * x[i] + y[i];
//      CHECK:saxpy.cl:7  }
// CHECK-NEXT:     {{[0-9]+}}  end;
//CHECK-EMPTY:
// CHECK-NEXT:kernel clear: {{.*}}
// CHECK-NEXT:saxpy.cl:9  kernel void clear(global int *p) { *p = 0; }
// CHECK-NEXT:     0  {{.+}};
//      CHECK:     {{[0-9]+}}  end;
//  CHECK-NOT:{{.}}

// Stored programs may have no source lines.
// RUN: kclc --link --print=nothing --output %t %s
// RUN: kclc --print=code %t | FileCheck %s --check-prefix=STORED
// STORED: kernel saxpy:
// STORED-NEXT: 0 {{.+}};
